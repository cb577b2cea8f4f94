import { CallTimeoutError } from "./account-messages.ts";

const CALL_TIMEOUT_MS = 20_000;

/** A silent service must not leave the user before a screen that never moves. */
export async function withTimeLimit<T>(call: Promise<T>): Promise<T> {
  const timeout = Promise.withResolvers<never>();
  const timer = setTimeout(() => timeout.reject(new CallTimeoutError()), CALL_TIMEOUT_MS);
  try {
    return await Promise.race([call, timeout.promise]);
  } finally {
    clearTimeout(timer);
  }
}
