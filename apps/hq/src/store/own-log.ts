import { randomInt } from "node:crypto";
import { closeSync, openSync, readSync, rmSync, statSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";

/**
 * The database's write-ahead log is a file of its own that doesn't say whose it is: laid beside
 * another copy of the database, it would spoil that one. So each state of the database file has a
 * random name, which stands in its "application id" together with the name before. The log begins
 * with a next name, and ends with another one before it is merged into the file.
 */
export const nextName = (id: number): number => (randomInt(1, 0x10000) << 16) | (id >>> 16);

/** The name in the file itself, whatever its log says. */
export function nameInFile(file: number): number {
  const id = Buffer.alloc(4);
  readSync(file, id, 0, 4, 68);
  return id.readInt32BE();
}

/** People put back a database without its log, or the log alone. */
export function dropForeignLog(path: string): void {
  const log = `${path}-wal`;
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (!sizeOf(path) || !sizeOf(log)) return;
  const file = openSync(path, "r");
  const own = nameInFile(file);
  closeSync(file);
  // One that can't write merges nothing when it is closed.
  const both = new DatabaseSync(path, { readOnly: true });
  try {
    const name = Number(both.prepare("PRAGMA application_id").get()?.application_id);
    // They are the same after a merge that broke off.
    if (name === own || (name & 0xffff) === own >>> 16) return;
  } finally {
    both.close();
    rmSync(`${path}-shm`, { force: true });
  }
  console.warn("[hq] the database's log belonged to another copy of it");
  rmSync(log);
}
