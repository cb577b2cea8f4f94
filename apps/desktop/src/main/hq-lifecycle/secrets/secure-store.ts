/*
 * Keeps the secrets in a sealed or a private file, and decides from the disk on each use which one
 * it is. Reads and writes all pass through settle, which runs them one at a time, lets storeFor
 * pick the file, and has lockOrWait turn a failure to open into a lock or a wait. A lock lasts
 * until storeLock is unlocked, and also makes the sealed file forget what it remembers.
 */
import { dirname, join } from "node:path";
import { oneByOne } from "../../../shared/one-by-one.ts";
import type { StoreLockReason } from "../../../shared/setup.ts";
import { createPrivateFile } from "./private-file.ts";
import { createSealedFile } from "./sealed/sealed-file.ts";
import { type AllowEmpty, type SecretFile, secretEntries, type WithFile } from "./secret-file.ts";
import { type SecretStoreLock, SecretStoreLockedError } from "./secret-store-lock.ts";
import { SecretStoreUnavailableError, SecretStoreWaitError } from "./store-errors.ts";
import { storeAccess } from "./store-facts.ts";
import {
  FILE_STORE_FILE,
  isPresent,
  KEY_FILE,
  SECRETS_FILE,
  SECURE_STORE_MARKER,
  writePrivateJson,
} from "./store-files.ts";
import type { EnclaveMode } from "./store-mode.ts";

/** The sealed file, or the private one without a Secure Enclave. What can't be opened locks. */
export function createSecureStore(mode: EnclaveMode, storeLock: SecretStoreLock) {
  const { dir, keys } = mode;
  const inTurn = oneByOne();
  // A yes or no is kept for good; null means not known yet, so the next use asks again.
  let knownEnclave: boolean | null = null;
  // Keeps a failure that repeats from filling the log. A success clears it, so the same failure is
  // logged again afterwards.
  let lastLogged = "";

  const locked = (reason: StoreLockReason, cause?: unknown) => {
    storeLock.lock(reason);
    return new SecretStoreLockedError(reason, { cause });
  };
  const assertUnlocked = () => {
    if (storeLock.reason) throw new SecretStoreLockedError(storeLock.reason);
  };
  // Asked before an empty store is accepted. The secrets file counts as absent, so a key alone
  // passes only without HQ data or in the journal's "start" phase.
  const allowEmpty: AllowEmpty = async (keyFile) => {
    const access = storeAccess({ ...(await mode.facts()), keyFile, secretsFile: false });
    if (access.kind === "locked") throw locked(access.reason);
  };
  const sealed = createSealedFile(dir, keys, allowEmpty);
  const unsealed = createPrivateFile(dir, allowEmpty);
  // Otherwise the next store would be written with the old one's key and secrets.
  storeLock.onLock(() => void inTurn(async () => sealed.forget()));

  /** Null while it doesn't answer. */
  async function hasEnclave(): Promise<boolean | null> {
    knownEnclave ??= await keys.available().catch(() => null);
    return knownEnclave;
  }

  async function storeFor(isWrite: boolean): Promise<SecretFile> {
    const holds = (name: string) => isPresent(join(dir, name));
    // Either half of a sealed store decides, even beside a private file, so a lost half shows up
    // as damage and is not replaced.
    if ((await holds(KEY_FILE)) || (await holds(SECRETS_FILE))) return sealed;
    if (await holds(FILE_STORE_FILE)) {
      const enclave = await hasEnclave();
      // A computer that can seal never made this file.
      if (enclave) throw locked("store_missing");
      // Silence proves neither case, so the file is neither opened nor locked as foreign.
      if (enclave === null) throw new SecretStoreUnavailableError("helper_failed", "no_answer");
      return unsealed;
    }
    if (!isWrite) return sealed;
    await allowEmpty(false);
    // Only a clear no leads to a file in the clear. With no answer the sealed file is chosen.
    if ((await hasEnclave()) !== false) return sealed;
    console.info("[km] secure store: no Secure Enclave, so a file store (mode 600) is made");
    return unsealed;
  }

  async function lockOrWait(error: SecretStoreUnavailableError): Promise<Error> {
    const line = `[km] secure store cannot open (${error.reason}: ${error.detail})`;
    if (line !== lastLogged) console.warn(line);
    lastLogged = line;
    if (error.reason !== "helper_failed") return locked(error.reason, error);
    // A helper that failed locks the store only if the enclave is known to be absent and the facts
    // forbid access; otherwise a later try may succeed.
    const access = (await hasEnclave()) === false ? storeAccess(await mode.facts(), true) : null;
    return access?.kind === "locked"
      ? locked(access.reason, error)
      : new SecretStoreWaitError(error);
  }

  const settle: WithFile = async (use, isWrite) => {
    assertUnlocked();
    return inTurn(async () => {
      // The call before this one may have locked it.
      assertUnlocked();
      try {
        const result = await use(await storeFor(isWrite));
        lastLogged = "";
        if (isWrite) await writeSecureStoreMarker(dir);
        return result;
      } catch (error) {
        throw error instanceof SecretStoreUnavailableError ? await lockOrWait(error) : error;
      }
    });
  };

  return {
    entries: secretEntries(settle),
    /** Puts it on the disk, even while it has nothing to keep. */
    create: () => settle(async (file) => file.save(await file.load()), true),
  };
}

/** Never fails: the secret is kept, and the next write tries again. */
async function writeSecureStoreMarker(storeDir: string): Promise<void> {
  // Lies beside the store's folder, so it outlives that folder and can tell a lost store from one
  // that was never made.
  const path = join(dirname(storeDir), SECURE_STORE_MARKER);
  if (await isPresent(path)) return;
  await writePrivateJson(path, { version: 1, since: new Date().toISOString() }).catch((error) =>
    console.error("[km] cannot write the secure store marker:", error),
  );
}
