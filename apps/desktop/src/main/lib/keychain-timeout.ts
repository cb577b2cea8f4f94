/*
 * The error for a keychain that is too slow, and a test that also finds it as the cause of another
 * error.
 */
import { withCauses } from "./error-message.ts";

export class KeychainTimeoutError extends Error {
  override readonly name: string = "KeychainTimeoutError";

  constructor(account: string, timeoutMs: number) {
    // Rounded to whole seconds: 1500 ms reads as 2 s.
    super(`The keychain did not answer for "${account}" within ${Math.round(timeoutMs / 1000)} s`);
  }
}

export const isKeychainTimeout = (error: unknown): boolean =>
  withCauses(error).some((one) => one instanceof KeychainTimeoutError);
