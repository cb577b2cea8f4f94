import type { GatewayConnectionProfile } from "../../../shared/hq.ts";
import { GatewayHttpError } from "../../lib/failures.ts";
import { quietDelay, timeLeft } from "../../lib/timers.ts";
import type { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { isUnheard } from "../management/told-failure.ts";
import { isAnotherHq, otherHqInUse } from "./hq-switch.ts";

export interface HqInUse {
  /** Starts the HQ of this computer when it doesn't run. */
  readonly hq: () => Promise<GatewayManagementClient>;
  /** Which HQ that is. */
  readonly hqProfile: () => Promise<GatewayConnectionProfile>;
}

/** Fails once another HQ is in use. */
export type AskSameHq = <Answer>(
  ask: (hq: GatewayManagementClient) => Promise<Answer>,
) => Promise<Answer>;

/** How long a restart of the HQ or a change of network may take. */
const HQ_AWAY_MS = 60_000;
const RETRY_MS = 500;

/**
 * Makes sure of an HQ for what the user does elsewhere meanwhile, such as a sign-in. What that brings
 * comes only once: the same HQ, which may have begun anew at another port, is asked until it takes or
 * refuses it.
 */
export async function stayWithHq(
  { hq, hqProfile }: HqInUse,
  cancelled?: AbortSignal,
): Promise<AskSameHq> {
  const chosen = await hqProfile();
  await hq();
  return async (ask) => {
    const isWorthwhile = timeLeft(HQ_AWAY_MS);
    while (true) {
      try {
        const client = await hq().finally(() => cancelled?.throwIfAborted());
        if (isAnotherHq(chosen, await hqProfile())) throw otherHqInUse();
        return await ask(client);
      } catch (error) {
        if (!mayTakeItLater(error) || !isWorthwhile()) throw error;
        await quietDelay(RETRY_MS, cancelled);
      }
    }
  };
}

/** An overloaded HQ refuses only for now, while a key that is dropped lives on at its provider. */
const mayTakeItLater = (error: unknown): boolean =>
  isUnheard(error) || (error instanceof GatewayHttpError && error.apiError?.retryable === true);
