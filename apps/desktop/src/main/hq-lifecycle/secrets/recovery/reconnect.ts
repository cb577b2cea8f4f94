/*
 * Registers a recovered HQ with the signed-in account again, then restarts it. The checks before
 * that change nothing, and registration is reached only for a local HQ that the account lists as
 * active. Failures of the list, the registration and the restart become an outcome; those of the
 * first three lookups reject.
 */
import { ControlPlaneError } from "../../../lib/failures.ts";

/** "later": the next start, or the next sign-in, tries again. "none": there is nothing to try. */
export type ReconnectOutcome = "done" | "later" | "none";

export interface ReconnectDeps {
  readonly gatewayId: string;
  readonly local: () => Promise<boolean>;
  readonly localGatewayId: () => Promise<string>;
  readonly accountToken: () => Promise<string | null>;
  readonly listGateways: () => Promise<
    readonly { readonly gatewayId: string; readonly status: string }[]
  >;
  readonly register: (onApproval: () => void) => Promise<void>;
  readonly restart: () => Promise<unknown>;
}

const LOG = "[km] secure store recovery:";

/** The HQ's relay identity was in the store that was given up, so the account issues a new one. */
export async function reconnectRecoveredHq(deps: ReconnectDeps): Promise<ReconnectOutcome> {
  const { gatewayId } = deps;
  if (!(await deps.local())) return "none";
  if ((await deps.localGatewayId()) !== gatewayId) {
    return later(`this Mac no longer enrols with HQ ${gatewayId}; the account step waits`);
  }
  if (!(await deps.accountToken())) return "later";

  // `allSettled` keeps the rejection as a value, so the reason can be logged below.
  const [list] = await Promise.allSettled([deps.listGateways()]);
  if (list.status === "rejected")
    return later("no account HQ list, tries again later:", list.reason);
  const listed = list.value.find((hq) => hq.gatewayId === gatewayId);
  if (!listed) {
    return later(
      `the signed-in account does not own HQ ${gatewayId}; the account step waits for its owner`,
    );
  }
  if (listed.status !== "active") return "none";

  // Made before the call so that the catch can tell this very object from any other error. It
  // relies on `register` letting the callback's throw through.
  const needsPhone = new Error("the account asks a phone to approve this HQ");
  try {
    await deps.register(() => {
      throw needsPhone;
    });
  } catch (error) {
    const outcome = error === needsPhone || isRefusedForGood(error) ? "none" : "later";
    console.warn(`${LOG} register ${gatewayId} again: ${outcome}:`, error);
    return outcome;
  }
  return deps.restart().then(
    () => "done",
    (error) => later("HQ restart after register failed:", error),
  );
}

function later(why: string, ...error: unknown[]): "later" {
  console.warn(`${LOG} ${why}`, ...error);
  return "later";
}

function isRefusedForGood(error: unknown): boolean {
  if (!(error instanceof ControlPlaneError)) return false;
  const { status } = error;
  // A 409 will be the same next time, so it is final. 401 can pass with a new sign-in and 429 with
  // time; 503 lies outside the range and is tried again too.
  return status >= 400 && status < 500 && status !== 401 && status !== 429;
}
