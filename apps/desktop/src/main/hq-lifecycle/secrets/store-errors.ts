import { withCauses } from "../../lib/error-message.ts";
import { KeychainTimeoutError } from "../../lib/failures.ts";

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

  constructor(cause: SecretStoreUnavailableError) {
    super("secure-store", 10_000);
    this.message = `macOS secure storage did not answer (${cause.detail}). orvanta tries again.`;
    this.cause = cause;
  }
}

export const isSecretStoreWait = (error: unknown): boolean =>
  withCauses(error).some((one) => one instanceof SecretStoreWaitError);
