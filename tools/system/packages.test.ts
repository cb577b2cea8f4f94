import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { chromium, ensureSystemPrograms, keyring, virtualDisplay } from "./packages.ts";

vi.mock("node:fs", async (original) => {
  const files = await original<typeof import("node:fs")>();
  const readFileSync = (path: string, encoding: "utf8") =>
    path === "/etc/os-release" ? "NAME=Ubuntu\nID=ubuntu\n" : files.readFileSync(path, encoding);
  return { ...files, readFileSync };
});

test("a system with other packages than Debian's is told which programs it lacks", async () => {
  vi.stubEnv("PATH", "/no/such/folder");
  await expect(ensureSystemPrograms([virtualDisplay, keyring])).rejects.toThrow(
    "These programs are missing: Xvfb, gnome-keyring-daemon. Install them, then try again.",
  );
});

test("Ubuntu, whose own Chromium is a snap, is told of a browser that works", async () => {
  const folder = mkdtempSync(join(tmpdir(), "orvanta-programs-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const install = (name: string, script = "") =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  vi.stubEnv("PATH", folder);
  install("apt-get");
  install("chromium-browser", 'exec /snap/bin/chromium "$@"');
  await expect(ensureSystemPrograms([chromium])).rejects.toThrow("Install Google Chrome from");

  install("google-chrome");
  vi.stubEnv("CHROMIUM_SHELL_CHROMIUM", "");
  await ensureSystemPrograms([chromium]);
  expect(process.env.CHROMIUM_SHELL_CHROMIUM).toBe(join(folder, "google-chrome"));
});
