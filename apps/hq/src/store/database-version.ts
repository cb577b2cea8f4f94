import type { DatabaseSync } from "node:sqlite";
import manifest from "../../package.json" with { type: "json" };

/**
 * A change that an older HQ would misread or spoil raises the HQ's minor version. That keeps the older
 * one out, and lets the newer one run on where somebody goes back to an older application.
 */
const [major = 0, minor = 0] = manifest.version.split(".").map(Number);
const DATABASE_VERSION = major * 1000 + minor;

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
