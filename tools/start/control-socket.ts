import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

/** Where the started application can be reached, also by a command typed later. */
export const controlSocket = () =>
  process.env.CHROMIUM_SHELL_CONTROL ?? join(tmpdir(), `orvanta-${userInfo().uid}.sock`);
