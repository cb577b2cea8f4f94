import type { GatewayConnectionProfile } from "../../../shared/hq.ts";
import type { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { isAnotherHq, otherHqInUse } from "./hq-switch.ts";

export interface HqInUse {
  /** Starts the HQ of this computer when it doesn't run. */
  readonly hq: () => Promise<GatewayManagementClient>;
  /** Which HQ that is. */
  readonly hqProfile: () => Promise<GatewayConnectionProfile>;
}

/**
 * Makes sure of an HQ for what the user does elsewhere meanwhile. The answer is asked for it each
 * time, as it may have begun anew at another port, and fails once another HQ is in use.
 */
export async function stayWithHq({
  hq,
  hqProfile,
}: HqInUse): Promise<() => Promise<GatewayManagementClient>> {
  const chosen = await hqProfile();
  await hq();
  return async () => {
    const client = await hq();
    if (isAnotherHq(chosen, await hqProfile())) throw otherHqInUse();
    return client;
  };
}
