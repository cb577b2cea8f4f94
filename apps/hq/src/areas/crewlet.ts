import type { Scenario } from "../agent/scenarios/scenario.ts";
import type { Area, Crew, HqCore } from "./area.ts";
import { startCrewletChats } from "./crewlet-chats.ts";

const TRADES = {
  Mira: "You research questions in depth and name your sources.",
  Otto: "You write and review code, and keep the tests green.",
  Juno: "You look after the calendar and the mail.",
  Pablo: "You draft and edit texts in a plain, warm voice.",
  Wren: "You watch the servers and report what changed.",
};

/** Five agents with work of every kind, so that every screen has something to show. */
export function crewletScenario(core: HqCore, areas: readonly Area[]): Scenario {
  const { agents } = core;
  const names = Object.keys(TRADES);
  const hire = (name: keyof typeof TRADES) => agents.create(name, { systemPrompt: TRADES[name] });
  const act = () => {
    const taken = agents.list().find(({ name }) => names.includes(name));
    if (taken) return [{ say: `The crew is here already: ask ${taken.name}.` }];
    const crew: Crew = [hire("Mira"), hire("Otto"), hire("Juno"), hire("Pablo"), hire("Wren")];
    for (const area of areas) area.furnish?.(crew);
    startCrewletChats(core, crew);
    const who = new Intl.ListFormat("en").format(names);
    return [{ say: `${who} have moved in. Watch them in the office, and see who needs you.` }];
  };
  return { command: "/crewlet", about: "five agents with work of every kind", steps: [{ act }] };
}
