import { chmodSync, mkdirSync } from "node:fs";
import { errorMessage } from "./error-message.ts";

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
