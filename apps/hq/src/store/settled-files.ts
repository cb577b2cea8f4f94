import { rmSync, statSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import { FolderInUse, isBusy } from "./database.ts";
import { isWholeSet } from "./log-link.ts";

const POLL_MS = 200;
const LOG_AT_REST_MS = 1000;
const QUIET_MS = 10_000;
/** Whoever started the HQ gives it half a minute. */
const LONGEST_MS = 20_000;

/**
 * Waits while a backup is being put back, file by file and in any order. A log that is still beside
 * another database when nothing moves any more was left over, and goes.
 */
export async function settledFiles(path: string): Promise<void> {
  if (isReady(path)) return;
  assertFree(path);
  const end = performance.now() + LONGEST_MS;
  let seen = "";
  let quietSince = 0;
  while (!isReady(path)) {
    const now = performance.now();
    const files = `${stateOf(path)} ${stateOf(`${path}-wal`)}`;
    if (files !== seen) [seen, quietSince] = [files, now];
    if (now - quietSince >= QUIET_MS) return dropForeignLog(path);
    if (now >= end) throw new Error("a backup is still being put back into this folder");
    await delay(POLL_MS);
  }
}

function isReady(path: string): boolean {
  const log = statSync(`${path}-wal`, { throwIfNoEntry: false });
  const isAtRest = !log?.size || Math.abs(Date.now() - log.mtimeMs) >= LOG_AT_REST_MS;
  return isAtRest && isWholeSet(path);
}

function dropForeignLog(path: string): void {
  assertFree(path);
  if (isWholeSet(path)) return;
  console.warn("[hq] the database was put back without its log, or its log without the database");
  rmSync(`${path}-wal`, { force: true });
}

/** A live HQ's files are its own matter. */
function assertFree(path: string): void {
  let database: DatabaseSync | undefined;
  try {
    database = new DatabaseSync(path, { readOnly: true });
    database.prepare("PRAGMA schema_version").get();
  } catch (error) {
    if (isBusy(error)) throw new FolderInUse(path);
    // Half a file can't be read yet.
  } finally {
    database?.close();
  }
  rmSync(`${path}-shm`, { force: true });
}

function stateOf(path: string): string {
  const { ino, size, mtimeMs } = statSync(path, { throwIfNoEntry: false }) ?? {};
  return `${ino} ${size} ${mtimeMs}`;
}
