import type { RuntimeStatus } from "../../../shared/hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { HqUnreachableError } from "../../lib/failures.ts";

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
    return !(error instanceof HqUnreachableError);
  }
}
