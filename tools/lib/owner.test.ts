import { chownSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ownerTrouble } from "./owner.mjs";

const isRoot = process.getuid?.() === 0;

test.runIf(isRoot)("a start with sudo is refused, and the cure of an earlier one named", () => {
  const home = mkdtempSync(join(tmpdir(), "owner-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const root = join(home, "source");
  const hq = join(home, ".orvanta/an-hq");
  for (const folder of [root, hq]) mkdirSync(folder, { recursive: true });
  writeFileSync(join(hq, "hq.db"), "");
  for (const path of [root, join(home, ".orvanta"), hq]) chownSync(path, 1000, 1000);

  expect(ownerTrouble(root, { uid: 0, home, env: { SUDO_UID: "1000" } })).toContain("`sudo`");
  expect(ownerTrouble(root, { uid: 0, home, env: {} })).toBeNull();
  const advice = ownerTrouble(root, { uid: 1000, home, env: {} });
  expect(advice).toContain(`sudo chown -R 1000 \\\n  "${join(home, ".orvanta")}"`);
  chownSync(join(hq, "hq.db"), 1000, 1000);
  expect(ownerTrouble(root, { uid: 1000, home, env: {} })).toBeNull();
});
