import { hasWaitedLong } from "../../shared/message-patience.ts";
import { ipcErrorMessage, isAnswerLost, isUnheard } from "../asking/ipc-error.ts";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { holdHq } from "./hq-store.ts";

/** Between the looks at what became of a change. */
const PAUSES_MS = [0, 1000, 1000, 2000, 4000, 8000];
const LONGEST_PAUSE_MS = 15_000;
const PATIENCE_MS = 4000;
/** An HQ that keeps the line open for so long without an answer is still at it. */
const LONG_SILENCE_MS = 5000;

/** What a look finds: what the change was to bring about, or nothing. */
type Found<Value> = Value | false | null | undefined;

/**
 * Sends a change to the HQ. What happened counts, not whether its answer arrived: when that is lost,
 * `look` reads what stands there now. So a failure means that the change was not made, unless it is
 * an `OutcomeUnknownError`, which tells later what nobody can judge yet.
 */
export async function settle<Answer, Value>(
  send: () => Promise<Answer>,
  look: () => Promise<Found<Value>>,
  /** The look asks for the change once more: a refusal then says it all. */
  isSentAgain = false,
): Promise<Answer | Value> {
  const isSameHq = holdHq();
  const sentAt = Date.now();
  try {
    return await send();
  } catch (failure) {
    if (!isAnswerLost(failure)) throw failure;
    const isAtIt = Date.now() - sentAt > LONG_SILENCE_MS;
    const looks = isAtIt ? PAUSES_MS.length : 2;
    const outcome = findOut(look, looks, isSentAgain, isSameHq, ipcErrorMessage(failure), sentAt);
    const patience = pause(PATIENCE_MS).then(() => {
      throw new OutcomeUnknownError(outcome, isSentAgain);
    });
    return Promise.race([outcome, patience]);
  }
}

/**
 * For a change that may be asked for twice without harm: it is sent until the HQ takes or refuses
 * it, and the answer is that of the last try.
 */
export const settleBySending = <Answer>(send: () => Promise<Answer>): Promise<Answer> =>
  settle(send, async () => (await send()) ?? true, true) as Promise<Answer>;

/**
 * For a change to a state, which does no harm a second time: when it isn't there after all, it is
 * asked for again.
 */
export const settleState = <Answer, Value>(
  send: () => Promise<Answer>,
  look: () => Promise<Found<Value>>,
): Promise<Answer | Value> =>
  settle(
    send,
    async () => (await look().catch(() => null)) || ((await send()) ?? true),
    true,
  ) as Promise<Answer | Value>;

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

async function findOut<Value>(
  look: () => Promise<Found<Value>>,
  /** How many have to find nothing: the HQ may still have been at it the first time. */
  most: number,
  isSentAgain: boolean,
  isSameHq: () => boolean,
  refusal: string,
  sentAt: number,
): Promise<Value> {
  let misses = 0;
  for (let looks = 0; isSameHq(); looks += 1) {
    await pause(PAUSES_MS[looks] ?? LONGEST_PAUSE_MS);
    if (!isSameHq()) break;
    // As for a message: later nobody thinks of it any more, and others may have decided otherwise.
    if (isSentAgain && hasWaitedLong(sentAt)) throw new Error(refusal);
    const reading = await look().then(
      (found) => ({ found }),
      (failure) => {
        if (isSentAgain && !isUnheard(failure)) throw failure;
        return null;
      },
    );
    if (!isSameHq()) break;
    if (reading?.found) return reading.found;
    if (reading) misses += 1;
    if (misses === most) throw new Error(refusal);
  }
  throw new Error(
    "You changed to another HQ before the answer came. Change back to see whether this was done.",
  );
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
