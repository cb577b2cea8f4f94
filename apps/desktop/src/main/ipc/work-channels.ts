import { bridge } from "../../shared/bridge-contract.ts";
import { isRecord, parseJson } from "../../shared/records.ts";
import type { ThreadAction } from "../../shared/work.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { GatewayHttpError } from "../lib/failures.ts";
import { isWebPage } from "../lib/page-answer.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** The commands for what agents do on their own: goals, routines, threads between agents. */
export function registerWorkChannels(
  channels: ChannelRegistry,
  hq: () => Promise<GatewayManagementClient>,
): void {
  async function command<T>(
    what: "goals" | "routines",
    run: (hq: GatewayManagementClient) => Promise<T>,
  ): Promise<T> {
    try {
      return await run(await hq());
    } catch (error) {
      if (!(error instanceof GatewayHttpError) || error.status !== 404) throw error;
      // Of what it knows an HQ speaks in a record, and a relay in a web page.
      if (isWebPage(error.body) || isRecord(parseJson(error.body))) throw error;
      throw new Error(`This HQ has no ${what}. Update the HQ, then try again.`, { cause: error });
    }
  }

  channels.handle(bridge.threadAction, async (threadId, action) => {
    if (!THREAD_ACTIONS.includes(action)) throw new Error("Unknown thread action");
    return (await hq()).threadAction(threadId, action);
  });

  channels.handle(bridge.goalCommand, (conversationId, request) =>
    command("goals", (hq) => hq.goalCommand(conversationId, request)),
  );

  channels.handle(bridge.routineCreate, (agentId, request) =>
    command("routines", (hq) => hq.createRoutine(agentId, request)),
  );
  channels.handle(bridge.routineDelete, (routineId) =>
    command("routines", (hq) => hq.deleteRoutine(routineId)),
  );
  channels.handle(bridge.routineRun, (routineId) =>
    command("routines", (hq) => hq.runRoutine(routineId)),
  );
}

const THREAD_ACTIONS: readonly ThreadAction[] = ["pause", "resume", "close"];
