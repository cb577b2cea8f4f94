import { type SecretStoreLock, SecretStoreLockedError } from "./secrets/secret-store-lock.ts";

/** Knows whether the HQ may be started now. */
export interface StartGate {
  /** Why no HQ can start at all, if that is so. */
  readonly blocked: string | null;
  resetting: boolean;
  /** Once true, for good. */
  shuttingDown: boolean;
  /** Fails with the first reason against a start. */
  assertHqMayStart(): void;
}

export function createStartGate(
  secretStore: Pick<SecretStoreLock, "reason">,
  olderData: { readonly blocked: string | null } = { blocked: null },
): StartGate {
  const gate: StartGate = {
    get blocked() {
      return olderData.blocked;
    },
    resetting: false,
    shuttingDown: false,
    assertHqMayStart() {
      if (gate.blocked !== null) throw new Error(gate.blocked);
      if (gate.shuttingDown) throw new Error("orvanta is quitting. The HQ does not start again.");
      if (gate.resetting) {
        throw new Error(
          "orvanta is resetting this HQ. The HQ does not start until the reset ends.",
        );
      }
      if (secretStore.reason) throw new SecretStoreLockedError(secretStore.reason);
    },
  };
  return gate;
}
