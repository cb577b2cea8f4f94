/*
 * Holds in memory why the store is locked and whether the user has signed in since. The recovery
 * asks for that sign-in before it replaces the store, and clears the reason just before the HQ
 * starts again. An error can carry the reason through wrapping errors, where
 * `secretStoreLockReason` finds it.
 */
import type { StoreLockReason } from "../../../shared/setup.ts";
import { withCauses } from "../../lib/error-message.ts";

export class SecretStoreLockedError extends Error {
  override readonly name = "SecretStoreLockedError";
  readonly reason: StoreLockReason;

  constructor(reason: StoreLockReason, options?: ErrorOptions) {
    super(
      "orvanta cannot open its secure storage on this Mac. Sign in again to unlock it.",
      options,
    );
    this.reason = reason;
  }
}

/** Why an operation failed, when it was for a locked store. */
export const secretStoreLockReason = (error: unknown): StoreLockReason | null =>
  withCauses(error).find((one) => one instanceof SecretStoreLockedError)?.reason ?? null;

export type SecretStoreLock = ReturnType<typeof createSecretStoreLock>;

/** Once locked, no HQ starts until the user has signed in again and the store was made anew. */
export function createSecretStoreLock() {
  const listeners: ((reason: StoreLockReason) => void)[] = [];
  let reason: StoreLockReason | null = null;
  let signedInSinceLock = false;
  return {
    // A getter, so that holders of the lock see the present state; destructuring would copy it
    // once.
    get reason(): StoreLockReason | null {
      return reason;
    },
    get signedInSinceLock(): boolean {
      return signedInSinceLock;
    },
    lock(given: StoreLockReason): void {
      // The first reason stands until `unlock`, and listeners hear of one lock once.
      if (reason) return;
      reason = given;
      // A sign-in from before this lock doesn't count. `unlock` leaves the flag alone, so it is
      // reset here.
      signedInSinceLock = false;
      for (const listener of listeners) listener(given);
    },
    unlock(): void {
      reason = null;
    },
    onLock: (listener: (reason: StoreLockReason) => void) => void listeners.push(listener),
    noteFreshSignIn(): void {
      // Ignored while nothing is locked.
      if (reason) signedInSinceLock = true;
    },
  };
}
