/**
 * Marks a keychain call that ran out of time, and recognises that failure also inside wrapping
 * errors by following their causes.
 */
export class KeychainTimeoutError extends Error {
  override readonly name: string = "KeychainTimeoutError";
  readonly account: string;

  constructor(account: string, timeoutMs: number) {
    super(`The keychain did not answer for "${account}" within ${Math.round(timeoutMs / 1000)} s`);
    this.account = account;
  }
}

export function isKeychainTimeout(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error instanceof KeychainTimeoutError || isKeychainTimeout(error.cause);
}
