import { KnownFailure } from "../../shared/known-failure.ts";
import { ipcErrorMessage, isAnswerLost } from "../asking/ipc-error.ts";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { holdHq } from "../lib/hq-store.ts";

/** An HQ may take as long as it needs. From then on the page looks for itself what has happened. */
const LATE_MS = 10_000;
/** Between the looks. */
const PAUSES_MS = [0, 1000, 1000, 2000, 4000, 8000];
/** How many looks have to find nothing: the HQ may still have been at it the first time. */
const MOST_MISSES = 2;
const LONGEST_PAUSE_MS = 15_000;
const PATIENCE_MS = 4000;
/** How long nothing is said of a change that the HQ is still at. */
export const SILENT_MS = LATE_MS + PATIENCE_MS;

/** What a look finds: what the change was to bring about, or nothing. */
type Found<Value> = Value | false | null | undefined;

/**
 * Sends a change to the HQ, once: a second one may count twice, so that is the user's choice. What
 * happened counts, not whether its answer arrived: when that is late or lost, `look` reads what stands
 * there now. So a failure means that the change was not made, unless it is an `OutcomeUnknownError`,
 * which tells later what nobody can judge yet. Where nobody can look, the failure says so.
 */
export async function settle<Answer, Value = never>(
  send: () => Promise<Answer>,
  look?: () => Promise<Found<Value>>,
): Promise<Answer | Value> {
  const isSameHq = holdHq();
  const waiting = Promise.withResolvers<void>();
  let refusal: string | undefined;
  let isKnown = false;
  const answered = send().catch((failure) => {
    if (!isAnswerLost(failure)) throw failure;
    if (!look) throw new KnownFailure(MAYBE_DONE, "hqAnswerLost");
    refusal = ipcErrorMessage(failure);
    waiting.resolve();
    return new Promise<never>(() => {});
  });
  if (!look) return answered;

  async function findOut(look: () => Promise<Found<Value>>): Promise<Value> {
    await waiting.promise;
    let misses = 0;
    for (let looks = 0; isSameHq(); looks += 1) {
      await pause(PAUSES_MS[looks] ?? LONGEST_PAUSE_MS);
      if (isKnown || !isSameHq()) break;
      const reading = await look().then(
        (found) => ({ found }),
        () => null,
      );
      if (!isSameHq()) break;
      if (reading?.found) return reading.found;
      if (reading && refusal !== undefined) misses += 1;
      if (refusal !== undefined && misses === MOST_MISSES) throw new Error(refusal);
    }
    throw new KnownFailure(
      "You changed to another HQ before the answer came. Change back to see whether this was done.",
      "hqAnswerLost",
    );
  }

  const late = setTimeout(waiting.resolve, LATE_MS);
  const outcome = Promise.race([answered, findOut(look)]).finally(() => {
    isKnown = true;
    clearTimeout(late);
  });
  const patience = waiting.promise.then(async () => {
    await pause(PATIENCE_MS);
    throw new OutcomeUnknownError(outcome);
  });
  return Promise.race([outcome, patience]);
}

const MAYBE_DONE = "HQ did not answer. It may still have done this, so check before you try again.";

/** A refused removal counts as done if the thing is gone by then: another try could never succeed. */
export async function removeUnlessGone(
  send: () => Promise<unknown>,
  isGone: () => Promise<boolean>,
): Promise<unknown> {
  try {
    return await send();
  } catch (failure) {
    if (isAnswerLost(failure) || !(await isGone().catch(() => false))) throw failure;
    return true;
  }
}

export const settleRemoval = (
  send: () => Promise<unknown>,
  isGone: () => Promise<boolean>,
): Promise<unknown> => settle(() => removeUnlessGone(send, isGone), isGone);

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
