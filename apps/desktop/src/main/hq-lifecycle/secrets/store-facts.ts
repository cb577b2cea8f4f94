/*
 * Reads from the disk and the settings what there is of a secret store and an HQ, and judges from
 * that whether the store may be opened, made or must stay locked. readSecretStoreFacts gathers the
 * facts, and storeAccess judges them without touching the disk, so callers can change single facts
 * first.
 */
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type DesktopSettings, isLocalHqInUse } from "../../../shared/settings.ts";
import type { StoreLockReason } from "../../../shared/setup.ts";
import { errorCode, unlessMissing } from "../../lib/files.ts";
import { isHqId } from "../../lib/hq-id.ts";
import { type RecoveryJournal, readRecoveryJournal } from "./recovery/journal.ts";
import {
  FILE_STORE_FILE,
  isPresent,
  KEY_FILE,
  SECRETS_FILE,
  SECURE_STORE_MARKER,
} from "./store-files.ts";

/** What is on the disk now. */
export interface SecretStoreFacts {
  readonly keyFile: boolean;
  readonly secretsFile: boolean;
  readonly fileStore: boolean;
  /** There is an HQ, so there should be secrets. */
  readonly hqData: boolean;
  readonly marker: boolean;
  readonly journal: RecoveryJournal | null;
}

export type StoreAccess =
  { readonly kind: "open" | "new" } | { readonly kind: "locked"; readonly reason: StoreLockReason };

export async function readSecretStoreFacts(where: {
  readonly storeDir: string;
  readonly hqHome: string;
  readonly settings: DesktopSettings;
}): Promise<SecretStoreFacts> {
  const { storeDir, settings } = where;
  const [keyFile, secretsFile, fileStore, marker, journal, hasHqFolder] = await Promise.all([
    isPresent(join(storeDir, KEY_FILE)),
    isPresent(join(storeDir, SECRETS_FILE)),
    isPresent(join(storeDir, FILE_STORE_FILE)),
    isPresent(join(dirname(storeDir), SECURE_STORE_MARKER)),
    readRecoveryJournal(storeDir),
    anyHqFolderHoldsData(where.hqHome),
  ]);
  // An HQ elsewhere or a completed setup is enough, even with no folder here.
  const hqData = !isLocalHqInUse(settings) || Boolean(settings.setupCompletedAt) || hasHqFolder;
  return { keyFile, secretsFile, fileStore, hqData, marker, journal };
}

export function storeOnDisk(facts: SecretStoreFacts): "enclave" | "file" | null {
  // Either file counts, and both outrank a private file.
  if (facts.keyFile || facts.secretsFile) return "enclave";
  return facts.fileStore ? "file" : null;
}

/** An empty store never takes the place of an HQ's secrets, unless the user unlocks. */
export function storeAccess(facts: SecretStoreFacts, enclaveMissing = false): StoreAccess {
  const { journal } = facts;
  const store = storeOnDisk(facts);
  // Comes first: until the unlock leaves this phase, even a whole store stays shut.
  if (journal?.phase === "stop") return { kind: "locked", reason: journal.reason };
  if (store === "file") return { kind: "open" };
  if (store === "enclave" && enclaveMissing) return { kind: "locked", reason: "key_missing" };
  // Opens without looking at the key file; a missing key shows up when the store is read. A key
  // without secrets falls through: with HQ data, a marker and no journal it ends as
  // "store_missing".
  if (facts.secretsFile) return { kind: "open" };
  if (journal?.phase === "start" || !facts.hqData) return { kind: "new" };
  return { kind: "locked", reason: facts.marker ? "store_missing" : "setup_incomplete" };
}

/** More than its name. A folder that can't be read may hold anything. */
export const hqFolderHoldsData = (dir: string): Promise<boolean> =>
  readdir(dir).then(
    (names) => names.some((name) => name !== "hq.json"),
    (error) => errorCode(error) !== "ENOENT" && errorCode(error) !== "ENOTDIR",
  );

async function anyHqFolderHoldsData(hqHome: string): Promise<boolean> {
  try {
    const ids = (await unlessMissing(readdir(hqHome)))?.filter(isHqId) ?? [];
    return (await Promise.all(ids.map((id) => hqFolderHoldsData(join(hqHome, id))))).includes(true);
  } catch {
    // Like a folder that can't be read: a wrong yes locks, while a wrong no could let an empty
    // store replace real secrets.
    return true;
  }
}
