import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isRecord, parseJson } from "../../../../shared/records.ts";
import type { StoreLockReason } from "../../../../shared/setup.ts";
import { errorCode, unlessMissing } from "../../../lib/files.ts";
import { RECOVERY_JOURNAL, writePrivateJson } from "../store-files.ts";

const PHASES = ["stop", "start", "account"] as const;
const LOCK_REASONS: readonly StoreLockReason[] = [
  "damaged",
  "key_missing",
  "store_missing",
  "setup_incomplete",
];

/** How far an unlock has come. It lies beside the store's folder. */
export interface RecoveryJournal {
  readonly version: 2;
  readonly startedAt: string;
  /** The next step. */
  readonly phase: (typeof PHASES)[number];
  readonly reason: StoreLockReason;
  /** The HQ whose owner was confirmed. */
  readonly gatewayId: string | null;
}

/** Never fails: what can't be read is no journal. */
export async function readRecoveryJournal(storeDir: string): Promise<RecoveryJournal | null> {
  try {
    const text = await unlessMissing(readFile(pathOf(storeDir), "utf8"));
    return text === null ? null : (parseJournal(text) ?? unreadable("format"));
  } catch (error) {
    return unreadable(errorCode(error));
  }
}

export async function writeRecoveryJournal(storeDir: string, journal: RecoveryJournal) {
  await mkdir(dirname(storeDir), { recursive: true });
  await writePrivateJson(pathOf(storeDir), journal);
}

export const removeRecoveryJournal = (storeDir: string) => rm(pathOf(storeDir), { force: true });

const pathOf = (storeDir: string) => join(dirname(storeDir), RECOVERY_JOURNAL);

function parseJournal(text: string): RecoveryJournal | null {
  const value = parseJson(text);
  if (!isRecord(value)) return null;
  const { version, startedAt, gatewayId } = value;
  const phase = PHASES.find((known) => known === value.phase);
  const reason = LOCK_REASONS.find((known) => known === value.reason);
  if (version !== 2 || typeof startedAt !== "string" || !phase || !reason) return null;
  if (gatewayId !== null && typeof gatewayId !== "string") return null;
  return { version, startedAt, phase, reason, gatewayId };
}

function unreadable(code: string | undefined): null {
  console.warn(`[km] secure store recovery: the journal cannot be read (${code})`);
  return null;
}
