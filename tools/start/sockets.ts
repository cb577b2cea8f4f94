import { createHash } from "node:crypto";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";

/** One application runs for each of these folders, so it is named by them. */
const owner = createHash("sha256")
  .update(process.env.KM_DATA_DIR || homedir())
  .digest("hex")
  .slice(0, 12);

const folder = process.platform === "win32" ? "\\\\.\\pipe" : tmpdir();

/** Where the application is worked without hands, also by a command typed later. */
export const controlSocket =
  process.env.CHROMIUM_SHELL_CONTROL || join(folder, `orvanta-${owner}.control`);

/** Where a later `npm start` finds the one that runs. */
export const startSocket = join(folder, `orvanta-${owner}.start`);
