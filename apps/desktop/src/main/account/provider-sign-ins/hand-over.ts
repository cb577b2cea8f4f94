import { type HqInUse, stayWithHq } from "../../hq-connection/active-hq/same-hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { isGatewayHttpError } from "../../hq-connection/management/management-errors.ts";
import { isUnheard } from "../../hq-connection/management/told-failure.ts";
import { quietDelay } from "../../lib/timers.ts";

const PAUSES_MS = [500, 1000, 2000, 4000];

/** False when the sign-in was cancelled before the HQ had its result. */
export type HandOver = (store: (hq: GatewayManagementClient) => Promise<void>) => Promise<boolean>;

/**
 * Makes sure of an HQ, so that no sign-in is made in vain. What it brings comes only once: the same
 * HQ, which may have begun anew meanwhile, is sent it until it takes or refuses it.
 */
export async function prepareHandOver(inUse: HqInUse, cancelled?: AbortSignal): Promise<HandOver> {
  const hq = await stayWithHq(inUse);
  return async (store) => {
    for (const pause of [...PAUSES_MS, null]) {
      try {
        const client = await hq();
        if (cancelled?.aborted) break;
        await store(client);
        return true;
      } catch (error) {
        if (pause === null || !mayTakeItLater(error)) throw error;
        await quietDelay(pause, cancelled);
      }
    }
    return false;
  };
}

/** An overloaded HQ refuses only for now, while a key that is dropped lives on at its provider. */
const mayTakeItLater = (error: unknown): boolean =>
  isUnheard(error) || (isGatewayHttpError(error) && error.apiError?.retryable === true);
