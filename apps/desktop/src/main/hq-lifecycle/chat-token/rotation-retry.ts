import type { RuntimeStatus } from "../../../shared/hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { quietDelay } from "../../lib/timers.ts";
import { isConnectionRefused } from "../process/port-probes.ts";

const CHAT_ROTATION_IDLE_CHECK_MS = 60_000;
const CHAT_ROTATION_IDLE_WAIT_MS = 30 * 60_000;

/**
 * Restarts the HQ for a chat token that is due, as soon as it is idle. It runs once in the life of
 * the process: later calls do nothing.
 */
export function createChatTokenRotationRetry(deps: {
  readonly isDue: () => Promise<boolean>;
  readonly isBusy: () => Promise<boolean>;
  readonly restart: () => Promise<unknown>;
  readonly refresh: () => Promise<unknown>;
}): () => Promise<void> {
  let hasRun = false;
  return async () => {
    if (hasRun) return;
    hasRun = true;
    for (let waited = 0; await deps.isDue(); waited += CHAT_ROTATION_IDLE_CHECK_MS) {
      if (!(await deps.isBusy())) {
        await deps.restart();
        await deps.refresh();
        return;
      }
      if (waited >= CHAT_ROTATION_IDLE_WAIT_MS) return;
      await quietDelay(CHAT_ROTATION_IDLE_CHECK_MS);
    }
  };
}

export const isAtWork = ({ execution }: RuntimeStatus): boolean =>
  execution.activeCanonicalTurns + execution.activeLegacyTurns > 0;

/** Whether agents are at work. An HQ that can't be asked counts as busy, one that isn't there not. */
export async function localTurnsRunning(
  getClient: () => Promise<Pick<GatewayManagementClient, "runtimeStatus"> | null>,
): Promise<boolean> {
  try {
    const status = await (await getClient())?.runtimeStatus();
    return status !== undefined && isAtWork(status);
  } catch (error) {
    return !isConnectionRefused(error);
  }
}
