import type { GatewayConnectionProfile } from "../../../shared/hq.ts";
import { isAnotherHq } from "../../hq-connection/active-hq/hq-switch.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { isUnheard } from "../../hq-connection/management/told-failure.ts";
import { quietDelay } from "../../lib/timers.ts";

const PAUSES_MS = [500, 1000, 2000, 4000];
const OTHER_HQ = "Another HQ is in use now. Sign in again for that one.";

/** False when the sign-in was cancelled before the HQ had its result. */
export type HandOver = (store: (hq: GatewayManagementClient) => Promise<void>) => Promise<boolean>;

export interface HandOverDeps {
  /** Starts the HQ of this computer when it doesn't run. */
  readonly hq: () => Promise<GatewayManagementClient>;
  /** Which HQ that is. */
  readonly hqProfile: () => Promise<GatewayConnectionProfile>;
}

/**
 * Makes sure of an HQ, so that no sign-in is made in vain. What it brings comes only once: the same
 * HQ, which may have begun anew meanwhile, is sent it until it takes or refuses it.
 */
export async function prepareHandOver(
  { hq, hqProfile }: HandOverDeps,
  cancelled?: AbortSignal,
): Promise<HandOver> {
  const chosen = await hqProfile();
  await hq();
  return async (store) => {
    for (const pause of [...PAUSES_MS, null]) {
      try {
        const client = await hq();
        if (isAnotherHq(chosen, await hqProfile())) throw new Error(OTHER_HQ);
        if (cancelled?.aborted) break;
        await store(client);
        return true;
      } catch (error) {
        if (pause === null || !isUnheard(error)) throw error;
        await quietDelay(pause, cancelled);
      }
    }
    return false;
  };
}
