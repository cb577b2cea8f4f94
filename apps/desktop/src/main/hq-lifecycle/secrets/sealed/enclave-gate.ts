/*
 * Stands between the sealed store and the enclave's key holder, turning each failure, late answer
 * or malformed answer into a SecretStoreUnavailableError. All three calls go through `ask` and
 * share one count of calls that timed out and still hang; while it is above zero, new calls are
 * refused at once.
 */
import { SecretStoreUnavailableError } from "../store-errors.ts";
import { isValidPoint, STATIC_PEER } from "./curve.ts";
import type { EnclaveHolder } from "./enclave-holder.ts";

/**
 * Longer than the holder's own 8000 ms, so a hanging module normally shows as "enclave_error" from
 * there first.
 */
export const ENCLAVE_CALL_TIMEOUT_MS = 10_000;

/** The key holder with every call bounded in time and every answer checked. */
export function createEnclaveGate(keys: EnclaveHolder, timeoutMs = ENCLAVE_CALL_TIMEOUT_MS) {
  // A count and not a flag, because calls made side by side can each time out.
  let unanswered = 0;

  async function ask<T>(call: () => Promise<unknown>, isGood: (answer: unknown) => answer is T) {
    // Calls behind one that hangs would only pile up.
    if (unanswered > 0) throw failed("enclave_busy");
    const running = call().catch((cause: unknown) => {
      throw failed("enclave_error", { cause });
    });
    const { promise: tooLate, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => {
      unanswered += 1;
      // Whether the late call succeeds or fails, its end opens the gate again; its answer is
      // dropped.
      void Promise.allSettled([running]).then(() => {
        unanswered -= 1;
      });
      reject(failed("enclave_timeout"));
    }, timeoutMs);
    // Clearing the timer keeps a call that was answered in time from being counted as hanging.
    const answer = await Promise.race([running, tooLate]).finally(() => clearTimeout(timer));
    if (!isGood(answer)) throw failed("enclave_bad_answer");
    return answer;
  }

  return {
    create: (label: string) => ask(() => keys.create(label), isValidPoint),
    publicKey: (label: string) => ask(() => keys.publicKey(label), isPointOrNone),
    staticKey: (label: string) => ask(() => keys.ecdh(label, STATIC_PEER), isSharedSecret),
  };
}

const failed = (detail: string, options?: ErrorOptions) =>
  new SecretStoreUnavailableError("helper_failed", detail, options);

const isPointOrNone = (answer: unknown): answer is Uint8Array | null =>
  answer === null || isValidPoint(answer);

const isSharedSecret = (answer: unknown): answer is Uint8Array =>
  answer instanceof Uint8Array && answer.length === 32;
