/*
 * Checks that a file is created by one writer only, with and without hard links on the drive, and
 * that a failed clean-up doesn't turn success into failure. Real files in a temporary folder are
 * used.
 */
import { link, mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createFileOnce } from "./atomic-file.ts";

// The wrapped functions still do the real work until a test makes one fail.
vi.mock(import("node:fs/promises"), async (original) => {
  const files = await original();
  return { ...files, link: vi.fn(files.link), rm: vi.fn(files.rm) };
});

test.each(["knows links", "knows none"])("one writer wins on a drive that %s", async (drive) => {
  const folder = await mkdtemp(join(tmpdir(), "once-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  if (drive === "knows none") {
    // Any code but `EEXIST` leads on to the exclusive copy, which must refuse the second writer as
    // well.
    vi.mocked(link).mockRejectedValue(Object.assign(new Error("no links"), { code: "EPERM" }));
  }
  const path = join(folder, "id");
  expect(await createFileOnce(path, "mine", { mode: 0o600 })).toBe(true);
  expect(await createFileOnce(path, "yours", { mode: 0o600 })).toBe(false);
  expect(await readFile(path, "utf8")).toBe("mine");
  if (process.platform !== "win32") expect((await stat(path)).mode & 0o777).toBe(0o600);
  // A leftover `id.<uuid>.tmp` would show up here.
  expect(await readdir(folder)).toEqual(["id"]);
});

test("a virus scanner that holds what is to be removed keeps no file from being there", async () => {
  const folder = await mkdtemp(join(tmpdir(), "once-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  // Fails only the first removal, that of the temporary file; the folder's own clean-up works
  // again.
  vi.mocked(rm).mockRejectedValueOnce(Object.assign(new Error("held"), { code: "EBUSY" }));
  expect(await createFileOnce(join(folder, "id"), "mine")).toBe(true);
});
