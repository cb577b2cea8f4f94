/*
 * Keeps all secrets in one encrypted file, beside a record that names the enclave key. `load`
 * checks both files against each other and against the enclave, then holds the derived key and the
 * secrets in `opened`; `save` seals with that key and `forget` wipes it. A store without a record
 * gets its key at the first save.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { removeTemporaryFiles } from "../../../lib/atomic-file.ts";
import { unlessMissing } from "../../../lib/files.ts";
import type { AllowEmpty, SecretFile, Secrets } from "../secret-file.ts";
import { damaged, SecretStoreUnavailableError } from "../store-errors.ts";
import { KEY_FILE, SECRETS_FILE, writeAtomic } from "../store-files.ts";
import { createEnclaveGate } from "./enclave-gate.ts";
import type { EnclaveHolder } from "./enclave-holder.ts";
import { formatKeyRecord, parseKeyRecord } from "./key-record.ts";
import { checkHeader, type SealingKey, seal, unseal } from "./seal.ts";

interface OpenedStore {
  readonly key: SealingKey;
  readonly secrets: Secrets;
}

/** Secrets under a key that is never on the disk. Once opened, they are read from memory. */
export function createSealedFile(
  dir: string,
  keys: EnclaveHolder,
  allowEmpty: AllowEmpty,
): SecretFile & { forget(): void } {
  const enclave = createEnclaveGate(keys);
  const [keyPath, sealedPath] = [join(dir, KEY_FILE), join(dir, SECRETS_FILE)];
  let opened: OpenedStore | null = null;

  async function openFromDisk(): Promise<OpenedStore | null> {
    await Promise.all([keyPath, sealedPath].map(removeTemporaryFiles));
    const record = await unlessMissing(readFile(keyPath, "utf8"));
    const sealed = await unlessMissing(readFile(sealedPath));
    if (record === null) {
      // Without the record nobody can tell which enclave key opens the file, so this is damage and
      // not an empty store.
      if (sealed) throw damaged("key_file_missing");
      await allowEmpty(false);
      return null;
    }
    const { label, point } = parseKeyRecord(record);
    // Comes before the enclave calls, so a file that belongs to another key fails without them.
    if (sealed) checkHeader(sealed, point);
    else await allowEmpty(true);

    const held = await enclave.publicKey(label);
    // Kept apart from damage: the files are fine, but the enclave has no key of that label.
    if (!held) throw new SecretStoreUnavailableError("key_missing", "key_item_missing");
    if (Buffer.compare(held, point) !== 0) throw damaged("key_mismatch");
    const key = { point, staticKey: await enclave.staticKey(label) };
    // A record without sealed secrets is what remains when a run ends between `makeKey` and the
    // first write.
    return { key, secrets: sealed ? unseal(sealed, key) : {} };
  }

  async function makeKey(): Promise<OpenedStore> {
    const label = `orvanta.secret-store.${randomUUID()}`;
    const point = await enclave.create(label);
    // The record is on disk before anything is sealed under the key; the other order could leave a
    // sealed file that `openFromDisk` refuses.
    await writeAtomic(keyPath, formatKeyRecord({ label, point }));
    return { key: { point, staticKey: await enclave.staticKey(label) }, secrets: {} };
  }

  return {
    async load() {
      // A failed open leaves `opened` null, so the next load tries the disk again.
      opened ??= await openFromDisk();
      return opened?.secrets ?? {};
    },
    async save(secrets) {
      // A load must come first: while `opened` is null, this makes a new key and writes its record
      // over one already there.
      opened ??= await makeKey();
      const { key } = opened;
      await writeAtomic(sealedPath, seal(secrets, key));
      // Set after the write, so a failed save leaves the old secrets in memory, matching the file.
      opened = { key, secrets };
    },
    forget() {
      opened?.key.staticKey.fill(0);
      opened = null;
    },
  };
}
