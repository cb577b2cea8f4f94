import { mkdirSync, readFileSync, rmdirSync } from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { initKmLogging } from "./km-log.ts";
import { readLogTail } from "./log-tail.ts";

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "km-log-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

const fakeConsole = () => ({ info: vi.fn(), warn: vi.fn(), error: vi.fn() });

test("the console is mirrored once, with time and level", async () => {
  const path = join(await temporaryFolder(), "desktop", "km.log");
  const target = fakeConsole();
  const { info, error } = target;
  initKmLogging(path, target);
  initKmLogging(path, target);
  target.info("[km] ports", 3);
  target.error("Error occurred in handler for 'keys:save':", new Error("sk-1 is no key"));
  expect(error).not.toHaveBeenCalled();
  target.error("[km] failed:", new Error("no"));

  expect(info.mock.calls).toEqual([["[km] ports", 3]]);
  const time = String.raw`\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z`;
  // Without a wait: what is said last before the process ends has to be there.
  expect(readFileSync(path, "utf8")).toMatch(
    new RegExp(
      `^\\n--- KM starting at ${time} ---\\n` +
        `\\[${time}\\] INFO \\[km\\] ports 3\\n` +
        `\\[${time}\\] ERROR \\[km\\] failed: Error: no\\n$`,
    ),
  );
});

test("a log file that can't be written costs one note, and goes on once it can", async () => {
  const target = fakeConsole();
  const { warn } = target;
  const path = join(await temporaryFolder(), "km.log");
  mkdirSync(path);
  initKmLogging(path, target);
  target.info("still here");
  expect(warn).toHaveBeenCalledOnce();
  rmdirSync(path);
  target.info("there again");
  expect(readFileSync(path, "utf8")).toMatch(/^\[.+\] INFO there again\n$/);
});

test("the tail of a long log is the end of the whole text", async () => {
  const path = join(await temporaryFolder(), "hq.log");
  const lines = Array.from({ length: 9000 }, (_, n) => `${n} ${"ü".repeat(n % 40)}`);
  const text = `${lines.join("\n")}\n`;
  await writeFile(path, text);
  for (const pieces of [1, 2, 500, 8999, 9001, 20_000]) {
    expect(await readLogTail(path, pieces)).toBe(text.split("\n").slice(-pieces).join("\n"));
  }
});
