import { creationFailure } from "../../../shared/known-failure.ts";
import type { HqCreated, HqCreateProgress } from "../../../shared/setup.ts";
import { singleFlight } from "../../../shared/single-flight.ts";
import { quietDelay } from "../../lib/timers.ts";

const HQ_CREATE_TIMEOUT_MS = 60_000;
const APPROVAL_GRACE_MS = 30_000;

/**
 * Runs one creation at a time. It goes on after a caller gave up, and a later caller, such as a
 * reloaded page, joins it and hears where it stands.
 */
export function createHqRunner(
  create: (emit: (progress: HqCreateProgress) => void) => Promise<HqCreated>,
  push: (progress: HqCreateProgress) => void,
): () => Promise<HqCreated> {
  let soFar: HqCreateProgress[] = [];
  let approvalEndsAt = 0;
  let newestCaller: symbol | undefined;

  const run = singleFlight(() => {
    soFar = [];
    approvalEndsAt = 0;
    return create((next) => {
      soFar.push(next);
      if (next.approval) approvalEndsAt = next.approval.approvalExpiresAt + APPROVAL_GRACE_MS;
      if (newestCaller) push(next);
    });
  });

  return async () => {
    const caller = Symbol("caller");
    newestCaller = caller;
    if (run.running()) soFar.forEach(push);
    const answered = new AbortController();
    const tooLate = async () => {
      // A phone's approval may take longer than anything else.
      for (let wait = HQ_CREATE_TIMEOUT_MS; wait > 0; wait = approvalEndsAt - Date.now()) {
        await quietDelay(Math.min(wait, HQ_CREATE_TIMEOUT_MS), answered.signal);
        if (answered.signal.aborted) break;
      }
      if (newestCaller === caller) newestCaller = undefined;
      throw creationFailure("timedOut");
    };
    try {
      return await Promise.race([run(), tooLate()]);
    } finally {
      answered.abort();
    }
  };
}
