import { compareText } from "../../../desktop/src/shared/compare.ts";
import type { Scenario } from "../agent/scenarios/scenario.ts";
import type { Routes } from "../http/routes.ts";
import { openAccounts } from "./accounts/accounts.ts";
import type { Area, HqCore } from "./area.ts";
import { openChannels } from "./channels/channels.ts";
import { openConnectors } from "./connectors/connectors.ts";
import { crewletScenario } from "./crewlet.ts";
import { openGoals } from "./goals/goals.ts";
import { openLimits } from "./limits.ts";
import { liveChatsArea } from "./live-chats.ts";
import { managedBrowserArea } from "./managed-browser/managed-browser.ts";
import { openMemory } from "./memory/memory.ts";
import { phonesArea } from "./phones/phones.ts";
import { openPlugins } from "./plugins/plugins.ts";
import { openQuestions } from "./questions.ts";
import { openRoutines } from "./routines/routines.ts";
import { openSkills } from "./skills/skills.ts";
import { openThreads } from "./threads/threads.ts";

export interface Areas {
  readonly routes: Routes;
  readonly capabilities: readonly string[];
  readonly scenarios: readonly Scenario[];
  forgetAgent(agentId: string): void;
  close(): void;
}

export function openAreas(core: HqCore): Areas {
  const plugins = openPlugins(core);
  const limits = openLimits(core);
  const areas: readonly Area[] = [
    // In the order in which "/scenarios" lists their commands.
    openMemory(core),
    openSkills(core, plugins),
    managedBrowserArea(core),
    openGoals(core, limits),
    openThreads(core, limits),
    openRoutines(core, limits),
    limits,
    openQuestions(core),
    openAccounts(core),
    openChannels(core),
    openConnectors(core, plugins),
    plugins,
    phonesArea(core),
    liveChatsArea(core),
  ];

  const needsYou = () =>
    areas
      .flatMap((area) => area.needsYou?.() ?? [])
      .filter(({ agentId }) => !agentId || core.agents.find(agentId))
      .sort((a, b) => compareText(a.createdAt, b.createdAt));

  return {
    routes: Object.assign(
      { "GET /needs-you": () => ({ items: needsYou() }) },
      ...areas.map(({ routes }) => routes),
    ),
    capabilities: [...new Set(areas.flatMap(({ capabilities = [] }) => capabilities))],
    scenarios: [...areas.flatMap(({ scenarios = [] }) => scenarios), crewletScenario(core, areas)],
    forgetAgent(agentId) {
      for (const area of areas) area.forgetAgent?.(agentId);
    },
    close() {
      for (const area of areas) area.close?.();
    },
  };
}
