import type { Step } from "../agent/steps.ts";
import type { Crew, HqCore } from "./area.ts";
import { openTitledChat } from "./titled-chat.ts";

/** Slowly enough to be read in a bubble. */
const say = (text: string): Step => ({ say: `${text}\n\n`, wordsPerSecond: 3 });

const bash = (command: string, result: string, seconds: number): Step => ({
  tool: { name: "bash", input: { command }, result, seconds },
});

/** Done in under a minute. */
const RESEARCH: readonly Step[] = [
  { think: "Night trains first, then what they cost compared with a flight and a hotel." },
  say("Let me look for night trains to Vienna."),
  {
    tool: {
      name: "web_search",
      input: { query: "night train to Vienna timetable" },
      result:
        "1. [Night trains to Vienna](https://example.com/trains)\nThree a night; the earliest arrives at 06:34.",
      seconds: 22,
    },
  },
  say("There are three a night. A sleeper costs less than a flight and a hotel."),
  say("Take the one at 20:10, which arrives in time for breakfast."),
];

const MODULES = ["dates", "invoices", "search", "exports", "reminders", "sign-in", "uploads"];

/** Goes on for some minutes. */
const REPAIR: readonly Step[] = [
  ...MODULES.flatMap((name) => [
    say(`Now the tests for ${name}.`),
    bash(`npm test -- ${name}`, "1 failed, 11 passed", 9),
    say("One fails. It waits for a time instead of a state."),
    bash(`git apply fixes/${name}.patch && npm test -- ${name}`, "12 passed", 12),
    say("That one is green again."),
  ]),
  say(`All ${MODULES.length} modules pass now, ten times in a row.`),
];

/** Gives two of the crew something to be seen working on. */
export function startCrewletChats(core: HqCore, [mira, otto]: Crew): void {
  const ask = (agentId: string, title: string, text: string, steps: readonly Step[]) =>
    void core.startRun(
      openTitledChat(core, agentId, title),
      { text, origin: "routine", originDetail: { kind: "routine", title } },
      steps,
    );
  ask(mira.id, "The night train", "Is there a good night train to Vienna?", RESEARCH);
  ask(otto.id, "Flaky tests", "Some tests fail now and then. Please fix them.", REPAIR);
}
