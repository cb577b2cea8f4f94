import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAddress, openFolder } from "./open-outside.ts";

const logs = resolve("/home/ada/My HQ/logs");
const logsAddress = pathToFileURL(logs).href;

test.each([
  ["https://example.com/a?b", true],
  ["mailto:ada@example.com", true],
  [logsAddress, true],
  [`${logsAddress}/`, true],
  [`${logsAddress}/../data`, false],
  [`${logsAddress}%2Fx`, false],
  ["javascript:alert(1)", false],
  ["example.com", false],
])("%s may be opened: %s", async (address, allowed) => {
  const openPath = vi.fn(async () => "");
  const openExternal = vi.fn(async () => {});
  await openAddress(address, logs, { openPath, openExternal }).catch(() => {});
  const isFolder = address.startsWith("file:");
  expect(openPath.mock.calls).toEqual(allowed && isFolder ? [[logs]] : []);
  expect(openExternal.mock.calls).toEqual(allowed && !isFolder ? [[address]] : []);
});

test.each([
  ["https://example.com/?state=1", /^No browser opened\. [^?]*$/],
  ["mailto:ada@example.com?subject=HQ", /^No mail program opened\. [^?]*$/],
])(
  "%s without a program for it is told in words, and not by its address",
  async (address, told) => {
    const openExternal = () => Promise.reject(new Error(`No program opens ${address}`));
    const shell = { openPath: async () => "", openExternal };
    await expect(openAddress(address, logs, shell)).rejects.toThrow(told);
  },
);

test("an HQ that never ran gets a logs folder to open, but no folder of its own", async () => {
  const home = await mkdtemp(join(tmpdir(), "open-logs-"));
  onTestFinished(() => rm(home, { recursive: true }));
  const shell = { openPath: async () => "", openExternal: async () => {} };
  const openLogs = (logs: string) => openAddress(pathToFileURL(logs).href, logs, shell);
  await openLogs(join(home, "logs"));
  await openLogs(join(home, "away", "logs"));
  expect(await readdir(home)).toEqual(["logs"]);
});

test("only folders are opened, and a program is only shown", async () => {
  const home = await mkdtemp(join(tmpdir(), "open-folder-"));
  onTestFinished(() => rm(home, { recursive: true }));
  const shell = { openPath: vi.fn(async () => ""), showItemInFolder: vi.fn() };
  const missing = join(home, "work/new");
  await openFolder(missing, shell, "darwin");
  expect(shell.openPath.mock.calls).toEqual([[missing]]);

  const program = join(home, "Tool.app");
  await mkdir(join(program, "Contents"), { recursive: true });
  await openFolder(program, shell, "darwin");
  expect(shell.showItemInFolder.mock.calls).toEqual([[program]]);

  await writeFile(join(home, "run.sh"), "");
  await expect(openFolder(join(home, "run.sh"), shell, "linux")).rejects.toThrow(
    /only open folders/,
  );
  for (const path of ["~/work", "work", "", `//${home}`, "\\\\server\\share"]) {
    await expect(openFolder(path, shell, "linux")).rejects.toThrow(/full path|this computer/);
  }
  expect(shell.openPath).toHaveBeenCalledOnce();
  shell.openPath.mockResolvedValueOnce("No program opens folders");
  await expect(openFolder(home, shell, "linux")).rejects.toThrow("No program opens folders");
  shell.openPath.mockReturnValueOnce(new Promise(() => {}));
  await openFolder(home, shell, "linux");
});
