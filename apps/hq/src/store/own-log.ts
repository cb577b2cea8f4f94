import { randomInt } from "node:crypto";
import { readSync, truncateSync } from "node:fs";
import type { DatabaseSync } from "node:sqlite";

/**
 * The database's write-ahead log is a file of its own that doesn't say whose it is: laid beside
 * another copy of the database, it would spoil that one. So each state of the database file has a
 * random name, which stands in its "application id" together with the name before. The log begins
 * with a next name, and ends with another one before it is merged into the file.
 */
export const nextName = (id: number): number => (randomInt(1, 0x10000) << 16) | (id >>> 16);

/** What stands in the file itself, whatever its log says. */
export function nameInFile(file: number): number {
  const id = Buffer.alloc(4);
  readSync(file, id, 0, 4, 68);
  return id.readInt32BE();
}

/** People put back a database without its log, or the log alone. */
export function hasForeignLog(sql: DatabaseSync, file: number): boolean {
  const name = Number(sql.prepare("PRAGMA application_id").get()?.application_id);
  const own = nameInFile(file);
  // The two names are the same after a merge that broke off.
  return name !== own && (name & 0xffff) !== own >>> 16;
}

/** Empties the log first: to close the database would merge it. */
export function closeWithoutLog(sql: DatabaseSync, path: string): void {
  console.warn("[hq] the database's log belonged to another copy of it");
  truncateSync(`${path}-wal`);
  sql.close();
}
