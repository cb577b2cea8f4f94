import { resolveKeychainService } from "../keychain/accounts.ts";
import { keychainItemExists } from "../keychain/item-probe.ts";
import { createDefaultKeychainStore, type KeychainStore } from "../keychain/keychain-store.ts";
import { ENCLAVE_CALL_TIMEOUT_MS } from "./sealed/enclave-gate.ts";
import type { SecretStoreLock } from "./secret-store-lock.ts";
import { createSecureStore } from "./secure-store.ts";
import { SecretStoreUnavailableError, SecretStoreWaitError } from "./store-errors.ts";
import type { SecretStoreMode } from "./store-mode.ts";
import { createFileEntryFactory, fileSecretExists, holdTestEntries } from "./test-file-store.ts";

/** Opening asks the enclave twice. */
const ENCLAVE_STORE_TIMEOUT_MS = 2 * ENCLAVE_CALL_TIMEOUT_MS + 5000;

export interface BuiltStore {
  readonly keychain: KeychainStore;
  /** Whether the account, or any, exists; found out without reading a secret. */
  readonly keychainItemProbe: (account?: string) => Promise<boolean>;
  /** Only the secure store must be there before it has something to keep. */
  readonly createStore?: () => Promise<void>;
}

/** The rest of the application sees a keychain, whatever the mode. */
export function buildStore(mode: SecretStoreMode, lock: SecretStoreLock): BuiltStore {
  switch (mode.kind) {
    case "keychain":
      return {
        keychain: createDefaultKeychainStore(),
        keychainItemProbe: (account) => keychainItemExists(account),
      };
    case "file": {
      const { file, migrationOwnerDir } = mode;
      const entryFactory = holdTestEntries(createFileEntryFactory(file), file);
      return {
        keychain: createDefaultKeychainStore({ entryFactory, migrationOwnerDir }),
        keychainItemProbe: (account) => fileSecretExists(file, resolveKeychainService(), account),
      };
    }
    case "enclave": {
      const { entries, create } = createSecureStore(mode, lock);
      return {
        keychain: createDefaultKeychainStore({
          entryFactory: entries,
          timeoutMs: ENCLAVE_STORE_TIMEOUT_MS,
          // A call that stood in line behind others runs out of time before it asks the enclave.
          timeoutError: () =>
            new SecretStoreWaitError(new SecretStoreUnavailableError("helper_failed", "no_answer")),
          migrationOwnerDir: mode.migrationOwnerDir,
        }),
        keychainItemProbe: async () => false,
        createStore: create,
      };
    }
  }
}
