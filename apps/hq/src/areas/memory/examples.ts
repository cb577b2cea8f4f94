/*
 * Builds sample memories through one helper and lists them under crew names. The memory area
 * replays three of them by their constants in its scenario, and looks the lists up by an agent's
 * name when it furnishes a crew, so a key that equals no agent's name gives nobody a memory.
 */
import type { MemoryInput } from "@orvanta/desktop/shared/agents.ts";

export type Example = MemoryInput & { readonly name: string };

/**
 * The content is the description closed with a full stop, a blank line, then the reason. So a
 * description is passed without its own full stop: "Answers are short" opens the content as
 * "Answers are short."
 */
const entry = (type: string, name: string, description: string, why: string): Example => ({
  type,
  name,
  description,
  content: `${description}.\n\n${why}`,
});

export const DATE_FORMAT = entry(
  "user",
  "date-format",
  "Dates are written as 2026-03-01",
  "They sort well that way.",
);
export const TONE = entry("feedback", "tone", "Answers are short", "Details only when asked for.");
export const OLD_ADDRESS = entry(
  "reference",
  "old-address",
  "The office is in Mill Lane",
  "Second floor.",
);

/**
 * Two agents can share one entry, as with DATE_FORMAT: memories are stored by agent and name, so
 * the copies don't meet.
 */
export const CREW_MEMORIES: Readonly<Record<string, readonly Example[]>> = {
  Mira: [
    DATE_FORMAT,
    entry("user", "languages", "Reads English and Portuguese", "Translate everything else."),
    TONE,
    entry("feedback", "sources", "Every figure comes with its source", "One was once wrong."),
    entry("project", "heat-pumps", "The heat pump study is due in March", "Three makers are left."),
    entry(
      "project",
      "reading-list",
      "Twelve papers are waiting to be read",
      "The newest come first.",
    ),
    entry("reference", "archive", "Old reports are in the shared archive", "One folder a year."),
  ],
  Otto: [
    entry("feedback", "small-commits", "Commits are small", "Each one passes the tests."),
    entry("project", "release", "Releases go out on Tuesdays", "Never before a holiday."),
  ],
  Juno: [
    DATE_FORMAT,
    entry("user", "mornings", "No meetings before ten", "Mornings are for work."),
  ],
  Pablo: [TONE],
  Wren: [entry("reference", "backups", "Backups run at three", "They take about an hour.")],
};
