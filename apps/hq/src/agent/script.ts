import type { Turn } from "../chat/turns.ts";
import { oneLine } from "../lib/text.ts";
import type { Trials } from "../trials/trial-file.ts";
import { asking } from "./scenarios/asking.ts";
import { failing } from "./scenarios/failing.ts";
import type { Scenario } from "./scenarios/scenario.ts";
import { tools } from "./scenarios/tools.ts";
import { working } from "./scenarios/working.ts";
import { writing } from "./scenarios/writing.ts";
import type { Step } from "./steps.ts";

const GROUPS: Readonly<Record<string, readonly Scenario[]>> = {
  "What agents write": writing,
  "Tools at work": tools,
  "Questions to you": asking,
  "Work of several": working,
  "What goes wrong": failing,
};

export const SCENARIOS: readonly Scenario[] = Object.values(GROUPS).flat();

/** Of a larger number of words the HQ would run out of memory. */
const LARGEST = 100_000;

export type Script = (turn: Turn, conversationId: string) => readonly Step[];

/** What the agent does with a message: a test's own scenario, a built-in one, or a short answer. */
export function createScript(trials: Trials, ofAreas: () => readonly Scenario[]): Script {
  return (turn, conversationId) => {
    // After a repair the user tries again, and should see it work.
    if (turn.news?.retryOf) return [{ say: "This time it worked: the provider answers again." }];
    const text = turn.text.trim();
    const own = trials.current().scenarios?.[text];
    return own ?? builtIn(ofAreas(), text, conversationId) ?? [{ say: answerTo(turn) }];
  };
}

function builtIn(
  ofAreas: readonly Scenario[],
  text: string,
  conversationId: string,
): readonly Step[] | undefined {
  const [command = "", ...rest] = text.split(/\s+/);
  if (command === "/scenarios") return [{ say: listOf(ofAreas), wordsPerSecond: 200 }];
  const steps = [...SCENARIOS, ...ofAreas].find((scenario) => scenario.command === command)?.steps;
  if (steps && "read" in steps)
    return steps.read(text.slice(command.length).trim(), conversationId);
  if (typeof steps !== "function") return steps;
  const numbers = rest.map(Number).filter((number) => number > 0);
  return steps(...numbers.map((number) => Math.min(number, LARGEST)));
}

const listOf = (ofAreas: readonly Scenario[]) =>
  [
    "Begin with `/tools`, `/subagents` and `/crewlet`. Everything that isn't a command gets a short answer.",
    ...Object.entries({ ...GROUPS, "Goals, routines, accounts and the rest": ofAreas }).map(
      ([heading, scenarios]) =>
        [
          `### ${heading}\n`,
          ...scenarios.map(
            ({ command, takes, about }) =>
              `- \`${[command, takes].filter(Boolean).join(" ")}\`: ${about}`,
          ),
        ].join("\n"),
    ),
  ].join("\n\n");

function answerTo(turn: Turn): string {
  const { text, images = [], questionAnswers, origin = "user", originDetail } = turn;
  if (questionAnswers) {
    const chosen = questionAnswers.answers.map(({ question, selected, other }) => {
      const answer = [...selected, ...(other ? [other] : [])].join(", ");
      return `- ${question} **${answer}**`;
    });
    return `Thank you. I'll go on with this:\n\n${chosen.join("\n")}`;
  }
  if (origin === "routine" && !originDetail?.report) return "No update.";
  if (origin !== "user") return `I've taken care of it: ${quote(text)}`;
  const pictures =
    images.length === 0
      ? ""
      : images.length === 1
        ? " I also got your picture."
        : ` I also got your ${images.length} pictures.`;
  const said = text.trim() === "" ? "You sent no words." : `You wrote: ${quote(text)}`;
  return `${said}${pictures} There is no model behind this HQ, so that is all I can say. Type /scenarios to see what I can play.`;
}

/** With a full stop, unless the words have one. */
function quote(text: string): string {
  const words = oneLine(text, 160);
  return /[.!?…]$/.test(words) ? `“${words}”` : `“${words}”.`;
}
