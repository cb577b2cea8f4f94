import { createHash } from "node:crypto";
import { chmodSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { root } from "../lib/commands.ts";

const shortHash = (path: string) => createHash("sha256").update(path).digest("hex").slice(0, 12);

/** One application runs for each of these folders, so it is named by them. */
const owner = shortHash(process.env.KM_DATA_DIR || homedir());

const folder = process.platform === "win32" ? "\\\\.\\pipe" : ownFolder();

/** Where the application is worked without hands, also by a command typed later. */
export const controlSocket =
  process.env.CHROMIUM_SHELL_CONTROL || join(folder, `orvanta-${owner}.control`);

/** Where a later `npm start` finds the one that runs. */
export const startSocket = join(folder, `orvanta-${owner}.start`);

/** Where an application answers that runs on what lies in this checkout. */
export const checkoutSocket = join(folder, `orvanta-${shortHash(root)}.open`);

/** In a folder for all, another account could make them first and be taken for the application. */
function ownFolder(): string {
  const path = join(homedir(), ".orvanta-cloud", "sockets");
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 });
    chmodSync(path, 0o700);
  } catch {
    // The hosted services keep their data beside it, and say what is wrong there.
  }
  return path;
}
