import { chmodSync, mkdirSync } from "node:fs";
import { errorMessage } from "./error-message.ts";

/**
 * Makes sure that the folder is there, and that no other account of this computer can enter it: so
 * nothing below it has to care, whoever writes it. A folder of somebody else's, which the user chose,
 * stays as it is.
 */
export function ensurePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  try {
    chmodSync(path, 0o700);
  } catch (error) {
    console.warn(`[km] other accounts may be able to read ${path}: ${errorMessage(error)}`);
  }
}
