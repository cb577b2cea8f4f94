import { chmodSync, mkdirSync, readFileSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { isRecord } from "../../shared/records.ts";
import { errorMessage } from "./error-message.ts";

/** What the system calls a failure, such as "ENOENT". */
export const errorCode = (error: unknown): string | undefined =>
  isRecord(error) && typeof error.code === "string" ? error.code : undefined;

/** Null where the file isn't there; every other failure stays one. */
export const unlessMissing = <T>(work: Promise<T>): Promise<T | null> =>
  work.catch((error: unknown) => {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  });

/** Whether the name is taken, be it by a link that leads nowhere. Fails when nobody can tell. */
export const exists = async (path: string): Promise<boolean> =>
  (await unlessMissing(lstat(path))) !== null;

/**
 * For records of a few lines that are read before every request. Handing the work to another thread
 * and back, four times a file, takes ten times as long as the reading itself.
 */
export const readSmallFile = async (path: string): Promise<string> => readFileSync(path, "utf8");

/**
 * Makes sure that the folder is there, and that no other account of this computer can enter it, so
 * that no file below it has to care. Where that fails, as in another account's folder, the first
 * use of the folder tells more.
 */
export function ensurePrivateFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 });
    chmodSync(path, 0o700);
  } catch (error) {
    console.warn(`[km] could not keep ${path} to this account: ${errorMessage(error)}`);
  }
}
