import type { StoreLockReason } from "../../../shared/setup.ts";
import type { EnclaveAddon, EnclaveHolder } from "./sealed/enclave-holder.ts";
import { type SecretStoreFacts, storeAccess, storeOnDisk } from "./store-facts.ts";

/** Where the secrets of this run live. */
export type SecretStoreMode =
  | { readonly kind: "keychain" }
  | { readonly kind: "file"; readonly file: string; readonly migrationOwnerDir: string }
  | EnclaveMode;

export interface EnclaveMode {
  readonly kind: "enclave";
  readonly dir: string;
  readonly migrationOwnerDir: string;
  readonly keys: EnclaveHolder;
  readonly facts: () => Promise<SecretStoreFacts>;
}

/** What an entry script asks for. The shipped one knows "production" alone. */
export type SecretStoreRequest =
  | { readonly kind: "production" }
  | {
      readonly kind: "test";
      /** Asks for the secure store where there is none yet. */
      readonly enclaveSwitch: boolean;
      /** The mode when the secure store isn't chosen. */
      readonly today: SecretStoreMode;
      readonly enclaveAddon?: EnclaveAddon;
    };

export interface SecretStoreChoice {
  readonly mode: SecretStoreMode;
  /** For the log. */
  readonly why: string;
  readonly lock?: StoreLockReason;
}

export async function chooseSecretStoreMode(
  request: SecretStoreRequest,
  deps: {
    readonly storeDir: string;
    readonly migrationOwnerDir: string;
    readonly facts: () => Promise<SecretStoreFacts>;
    readonly holder: (addon?: EnclaveAddon) => EnclaveHolder;
  },
): Promise<SecretStoreChoice> {
  // Before anything is read: no file that someone put there leads to a store in the clear.
  if (request.kind === "production") return { mode: { kind: "keychain" }, why: "not a qa build" };

  const { storeDir: dir, migrationOwnerDir } = deps;
  const facts = await deps.facts();
  const access = storeAccess(facts);
  const lock = access.kind === "locked" ? access.reason : undefined;
  const keys = deps.holder(request.enclaveAddon);
  const secure = (why: string): SecretStoreChoice => ({
    mode: { kind: "enclave", dir, migrationOwnerDir, keys, facts: deps.facts },
    why,
    ...(lock ? { lock } : {}),
  });

  if (facts.journal) return secure(`an unlock is in progress (${facts.journal.phase})`);
  if (storeOnDisk(facts) === "file") return secure("a file store is on disk");
  if (storeOnDisk(facts) === "enclave") return secure("a secure store is on disk");
  if (!request.enclaveSwitch) return { mode: request.today, why: "no ORVANTA_ENCLAVE_STORE=1" };
  if (lock === "store_missing") return secure("HQ data and the marker, but no secure store");

  const isAvailable = await keys.available().catch(() => null);
  if (isAvailable === false) {
    return facts.hqData
      ? { mode: request.today, why: "HQ data on a Mac with no Secure Enclave" }
      : secure("no Secure Enclave, so a new file store");
  }
  if (facts.hqData) return secure("HQ data without a secure store");
  return secure(isAvailable ? "new profile" : "the enclave did not answer, so Desktop waits");
}
