import { bridge } from "../../shared/bridge-contract.ts";
import type { GoalCommand, GoalCommandAnswer, ThreadAction } from "../../shared/work.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { GoalCommandError } from "../hq-connection/management/management-errors.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** What agents do on their own: goals, routines, threads between agents, daily limits. */
export function registerWorkChannels(
  channels: ChannelRegistry,
  deps: {
    hq(): Promise<GatewayManagementClient>;
    /** Whether the active HQ has such work at all. */
    hasLongHorizonWork(): Promise<boolean>;
  },
): void {
  const { hq } = deps;

  const read = async <T>(run: (hq: GatewayManagementClient) => Promise<T>) =>
    (await deps.hasLongHorizonWork()) ? run(await hq()) : null;

  async function command<T>(
    what: "goals" | "routines",
    run: (hq: GatewayManagementClient) => Promise<T>,
  ): Promise<T> {
    if (await deps.hasLongHorizonWork()) return run(await hq());
    throw new Error(`This HQ has no ${what}. Update the HQ, then try again.`);
  }

  channels.handle(bridge.needsYouList, () => read((hq) => hq.listNeedsYou()));

  channels.handle(bridge.autonomyGet, (agentId) => read((hq) => hq.getAutonomy(agentId)));
  channels.handle(bridge.autonomyPatch, async (agentId, patch) =>
    (await hq()).patchAutonomy(agentId, patch),
  );

  channels.handle(bridge.threadsList, (agentId, cursor) =>
    read((hq) => hq.listThreads(agentId, cursor)),
  );
  channels.handle(bridge.threadGet, (threadId) => read((hq) => hq.getThread(threadId)));
  channels.handle(bridge.threadAction, async (threadId, action) => {
    if (!THREAD_ACTIONS.includes(action)) throw new Error("Unknown thread action");
    return (await hq()).threadAction(threadId, action);
  });

  channels.handle(bridge.goalsList, (agentId) => read((hq) => hq.listGoals(agentId)));
  channels.handle(bridge.goalGet, (conversationId) => read((hq) => hq.getGoal(conversationId)));
  channels.handle(bridge.goalCommand, (conversationId, request) =>
    command("goals", (hq) => goalCommand(hq, conversationId, request)),
  );

  channels.handle(bridge.routinesList, (agentId) => read((hq) => hq.listRoutines(agentId)));
  channels.handle(bridge.routineCreate, (agentId, request) =>
    command("routines", (hq) => hq.createRoutine(agentId, request)),
  );
  channels.handle(bridge.routinePatch, async (routineId, patch) =>
    (await hq()).patchRoutine(routineId, patch),
  );
  channels.handle(bridge.routineDelete, (routineId) =>
    command("routines", (hq) => hq.deleteRoutine(routineId)),
  );
  channels.handle(bridge.routineRun, (routineId) =>
    command("routines", (hq) => hq.runRoutine(routineId)),
  );
}

const THREAD_ACTIONS: readonly ThreadAction[] = ["pause", "resume", "close"];

/** A refused command is an answer: the page shows why and goes on from the HQ's snapshot. */
async function goalCommand(
  hq: GatewayManagementClient,
  conversationId: string,
  request: GoalCommand,
): Promise<GoalCommandAnswer> {
  try {
    return { ok: true, result: await hq.goalCommand(conversationId, request) };
  } catch (error) {
    if (!(error instanceof GoalCommandError) || !error.refusal) throw error;
    const { status, refusal, message } = error;
    return { ok: false, status, error: refusal, message };
  }
}
