/*
 * Records how far an unlock has come, so that a later launch can go on from `phase`. The file lies
 * in the parent of the store's folder and so survives when that folder is set aside. Reading turns
 * every failure into null, while writing and removing pass theirs on to the caller.
 */
import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { oneOf, orNull, type Read, readAs, record, text } from "../../../../shared/reader.ts";
import { parseJson } from "../../../../shared/records.ts";
import { errorCode, unlessMissing } from "../../../lib/files.ts";
import { RECOVERY_JOURNAL, writePrivateJson } from "../store-files.ts";

/** How far an unlock has come. It lies beside the store's folder. */
export type RecoveryJournal = Read<typeof recoveryJournal>;
const recoveryJournal = record({
  version: oneOf([2]),
  startedAt: text,
  /** The next step. */
  phase: oneOf(["stop", "start", "account"]),
  reason: oneOf(["damaged", "key_missing", "store_missing", "setup_incomplete"]),
  /** The HQ whose owner was confirmed. */
  gatewayId: orNull(text),
});

/** Never fails: what can't be read is no journal. */
export async function readRecoveryJournal(storeDir: string): Promise<RecoveryJournal | null> {
  try {
    // A missing file is the normal case and gives null without a warning.
    const file = await unlessMissing(readFile(pathOf(storeDir), "utf8"));
    if (file === null) return null;
    return readAs(RECOVERY_JOURNAL, parseJson(file), recoveryJournal) ?? unreadable("format");
  } catch (error) {
    return unreadable(errorCode(error));
  }
}

export async function writeRecoveryJournal(storeDir: string, journal: RecoveryJournal) {
  // The store's parent folder may not exist yet, and the write needs it.
  await mkdir(dirname(storeDir), { recursive: true });
  await writePrivateJson(pathOf(storeDir), journal);
}

/**
 * With `force`, removing a journal that isn't there is no error.
 */
export const removeRecoveryJournal = (storeDir: string) => rm(pathOf(storeDir), { force: true });

const pathOf = (storeDir: string) => join(dirname(storeDir), RECOVERY_JOURNAL);

function unreadable(code: string | undefined): null {
  console.warn(`[km] secure store recovery: the journal cannot be read (${code})`);
  return null;
}
