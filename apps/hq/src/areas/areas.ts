/*
 * Opens every area on the shared core and presents them as one: merged routes, capabilities and
 * scenarios, a single list of needs, and hooks that are passed on to each area that has them.
 * Needs are gathered anew on each request, then matched against the agents and chats that exist at
 * that moment, so a stored item can't show an old name or a deleted chat.
 */
import { compareText } from "@orvanta/desktop/shared/compare.ts";
import type { NeedsYouItem } from "@orvanta/desktop/shared/work.ts";
import { openAccounts } from "./accounts/accounts.ts";
import type { Area, HqCore, Need } from "./area.ts";
import { openChannels } from "./channels/channels.ts";
import { openConnectors } from "./connectors/connectors.ts";
import { crewletScenario } from "./crewlet.ts";
import { openGoals } from "./goals/goals.ts";
import { openLimits } from "./limits.ts";
import { managedBrowserArea } from "./managed-browser/managed-browser.ts";
import { openMemory } from "./memory/memory.ts";
import { phonesArea } from "./phones/phones.ts";
import { openPlugins } from "./plugins/plugins.ts";
import { openQuestions } from "./questions.ts";
import { openRoutines } from "./routines/routines.ts";
import { openSkills } from "./skills/skills.ts";
import { openThreads } from "./threads/threads.ts";

export type Areas = ReturnType<typeof openAreas>;

export function openAreas(core: HqCore) {
  // Plugins and limits are opened ahead of the list because other areas take them as arguments.
  // They stand in it as well, so their own routes and hooks count like the rest.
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
  ];

  // Areas answer in list order, so the sort by `createdAt` is what puts the needs of different
  // areas in one order, oldest first.
  const needsYou = () =>
    areas
      .flatMap((area) => area.needsYou?.() ?? [])
      .flatMap((item) => asItStandsNow(core, item))
      .sort((a, b) => compareText(a.createdAt, b.createdAt));

  return {
    routes: Object.assign(
      { "GET /needs-you": () => ({ items: needsYou() }) },
      ...areas.map(({ routes }) => routes),
    ),
    capabilities: [...new Set(areas.flatMap(({ capabilities = [] }) => capabilities))],
    scenarios: [...areas.flatMap(({ scenarios = [] }) => scenarios), crewletScenario(core, areas)],
    // An area refuses by throwing, which ends the loop and reaches the caller, so the areas after
    // it aren't asked.
    beforeArchive(conversationId: string): void {
      for (const area of areas) area.beforeArchive?.(conversationId);
    },
    forgetConversation(conversationId: string): void {
      for (const area of areas) area.forgetConversation?.(conversationId);
    },
    forgetAgent(agentId: string): void {
      for (const area of areas) area.forgetAgent?.(agentId);
    },
    close(): void {
      for (const area of areas) area.close?.();
    },
  };
}

/** An item goes with its agent, follows a new name, and never leads to a chat that is gone. */
function asItStandsNow({ agents, store }: HqCore, stored: Need): NeedsYouItem[] {
  // An empty `agentId` marks a need of the user's own, such as an expired account whose noticing
  // agent is gone. It stays without a name.
  if (!stored.agentId) return [{ ...stored, agentName: "" }];
  const agent = agents.find(stored.agentId);
  if (!agent) return [];
  const { conversationId, ...item } = stored;
  // With no conversation, or one whose summary is gone, `chat` is falsy and spreading it adds
  // nothing. The need then stays without its `conversationId`.
  const chat = conversationId && store.summary(conversationId) && { conversationId };
  return [{ ...item, ...chat, agentName: agent.name }];
}
