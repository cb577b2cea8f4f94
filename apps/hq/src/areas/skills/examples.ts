import type { SkillLesson, SkillRecord } from "@orvanta/desktop/shared/agents.ts";
import type { Contribution } from "../plugins/plugins.ts";

/** Only a skill that the agent learned has lessons. */
export type Skill = SkillRecord & { readonly lessons?: readonly SkillLesson[] };

const skill = (source: string, name: string, description: string, ...steps: string[]): Skill => ({
  source,
  name,
  description,
  editable: true,
  content: `# ${name}\n\n${steps.map((step) => `- ${step}\n`).join("")}`,
});

/** A manifest only names its skills. */
export const pluginSkill = ({ name, plugin }: Contribution): Skill => ({
  ...skill("plugin", name, `From the ${plugin} plugin`, "Do as the plugin says."),
  editable: false,
});

const learned = (name: string, description: string, ...texts: string[]): Skill => ({
  ...skill("agent", name, description, ...texts),
  lessons: texts.map((text, at) => ({
    id: `lesson-${at + 1}`,
    text,
    helpful: 3 * (texts.length - at),
    harmful: at,
  })),
});

export const TIDY_DATES = learned(
  "tidy-dates",
  "When a table has dates in several formats.",
  "Look at the whole column before deciding whether the day or the month comes first.",
  "Keep the original next to the tidied value.",
  "Treat a year of two digits as this century's.",
);

export const CREW_SKILLS: Readonly<Record<string, readonly Skill[]>> = {
  Mira: [
    TIDY_DATES,
    learned(
      "weigh-sources",
      "When two sources disagree.",
      "Prefer the one that shows its data.",
      "Name both.",
    ),
    skill("managed", "cite", "When a text needs its references.", "Author, title, year, address."),
    skill("managed", "brief", "When a long finding must fit one page.", "The answer comes first."),
    skill(
      "remote",
      "pdf-tools",
      "When tables are locked in a PDF.",
      "Check the totals afterwards.",
    ),
    skill("remote", "web-archive", "When a page has gone.", "Note the date of the copy."),
  ],
  Otto: [
    learned(
      "flaky-tests",
      "When a test fails now and then.",
      "Run it alone first.",
      "Wait for states, not for time.",
    ),
    skill("managed", "review", "When a change is ready to be read.", "Read the tests first."),
  ],
  Juno: [skill("managed", "find-a-time", "When several people must meet.", "Offer three times.")],
  Pablo: [
    skill("remote", "plain-words", "When a text is hard to read.", "One thought a sentence."),
  ],
  Wren: [learned("read-logs", "When a server misbehaves.", "Begin with what changed last.")],
};
