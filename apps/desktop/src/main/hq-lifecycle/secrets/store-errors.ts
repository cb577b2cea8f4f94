import { KeychainTimeoutError } from "../keychain/keychain-timeout.ts";

/** What a store says when it can't be opened. */
export class SecretStoreUnavailableError extends Error {
  override readonly name = "SecretStoreUnavailableError";
  readonly reason: "damaged" | "key_missing" | "helper_failed";
  readonly detail: string;

  constructor(
    reason: SecretStoreUnavailableError["reason"],
    detail: string,
    options?: ErrorOptions,
  ) {
    super(`The secret store cannot open: ${reason} (${detail})`, options);
    this.reason = reason;
    this.detail = detail;
  }
}

export const damaged = (detail: string) => new SecretStoreUnavailableError("damaged", detail);

/** The store may be whole, but its key holder didn't answer. It is waited for like a keychain. */
export class SecretStoreWaitError extends KeychainTimeoutError {
  override readonly name = "SecretStoreWaitError";
  readonly detail: string;

  constructor(cause: SecretStoreUnavailableError) {
    super("secure-store", 10_000);
    this.message = `macOS secure storage did not answer (${cause.detail}). orvanta tries again.`;
    this.detail = cause.detail;
    this.cause = cause;
  }
}

export function isSecretStoreWait(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error instanceof SecretStoreWaitError || isSecretStoreWait(error.cause);
}
