/*
 * Checks the mode of a folder that was there before and of one made along with its parent.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ensurePrivateFolder } from "./files.ts";

test.skipIf(process.platform === "win32")(
  "a folder is this account's alone, also one that stood open to all",
  () => {
    const root = mkdtempSync(join(tmpdir(), "private-"));
    onTestFinished(() => rmSync(root, { recursive: true }));
    const open = join(root, "open");
    // `mkdirSync` leaves an existing folder's mode alone, so only the `chmodSync` after it turns
    // 0o755 into 0o700.
    mkdirSync(open, { mode: 0o755 });
    for (const folder of [open, join(root, "new", "below")]) {
      ensurePrivateFolder(folder);
      expect(statSync(folder).mode & 0o777).toBe(0o700);
    }
  },
);
