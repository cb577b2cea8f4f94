import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { writeDesktopEntry } from "./desktop-entry.ts";

test("a start goes on where the desktop's folder can't be written to", async () => {
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  const env = { XDG_DATA_HOME: import.meta.filename, CHROMIUM_SHELL_CONTROL: "" };
  const remove = await writeDesktopEntry({ args: ["."], env });
  expect(log).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("lead back here"));
  await remove();
});

test("no link leads to an application that has ended, and each to the one that began last", async () => {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-entry-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const write = (data: string) => {
    const env = { XDG_DATA_HOME: folder, KM_DATA_DIR: data, CHROMIUM_SHELL_CONTROL: "" };
    return writeDesktopEntry({ args: ["."], env });
  };
  const [removeFirst, removeSecond] = [await write("/first"), await write("/second")];
  await removeFirst();
  expect(await readdir(join(folder, "applications"))).toHaveLength(1);
  await removeSecond();
  expect(await readdir(join(folder, "applications"))).toEqual([]);
});
