import type { DatabaseSync } from "node:sqlite";

/** Goes up by one with each change that an HQ of before would misread or spoil. */
const DATABASE_VERSION = 1;

/** Before anything is read or written. */
export function assertNotNewer(sql: DatabaseSync): void {
  if (storedVersion(sql) > DATABASE_VERSION) {
    throw new Error("A newer version of the HQ has used this folder.");
  }
}

/** Once the database has the form of this version. */
export function recordVersion(sql: DatabaseSync): void {
  // A write that isn't needed would fail on a full disk.
  if (storedVersion(sql) === DATABASE_VERSION) return;
  sql.exec(`PRAGMA user_version = ${DATABASE_VERSION}`);
}

const storedVersion = (sql: DatabaseSync): number =>
  Number(sql.prepare("PRAGMA user_version").get()?.user_version);
