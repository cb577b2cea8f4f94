import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { chooseShell } from "./shell.ts";

const SANDBOX_REFUSED = `echo "FATAL: The SUID sandbox helper binary was found, but is not configured \
correctly. You need to make sure that $0/chrome-sandbox is owned by root and has mode 4755." >&2; exit 133`;
const COMMANDS =
  /Electron doesn't start here:\n\n {2}FATAL: .* mode 4755\.\n[\s\S]* {2}sudo chmod 4755 "/;

afterEach(() => void vi.unstubAllEnvs());

/** Electron's package, whose program is a script; without one it still has to be downloaded. */
async function electronThat(program?: string, install = ""): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "orvanta electron "));
  onTestFinished(() => rm(folder, { recursive: true }));
  await writeFile(join(folder, "install.js"), install);
  if (program !== undefined) {
    await mkdir(join(folder, "dist"));
    await writeFile(join(folder, "dist/electron"), `#!/bin/sh\n${program}`, { mode: 0o755 });
    await writeFile(join(folder, "path.txt"), "electron");
  }
  return folder;
}

function playPlatform(platform: NodeJS.Platform): void {
  const own = process.platform;
  onTestFinished(() => void Object.defineProperty(process, "platform", { value: own }));
  Object.defineProperty(process, "platform", { value: platform });
}

test("Electron opens the windows on every screen, whatever an editor's terminal hands down", async () => {
  const electron = await electronThat('[ -z "$ELECTRON_RUN_AS_NODE" ]');
  const byX11 = "--ozone-platform=x11";
  for (const [DISPLAY, WAYLAND_DISPLAY, usesX11] of [
    [":0", undefined, true],
    [":0", "wayland-0", true],
    [undefined, "wayland-0", false],
  ] as const) {
    vi.stubEnv("ELECTRON_RUN_AS_NODE", "1");
    vi.stubEnv("DISPLAY", DISPLAY);
    vi.stubEnv("WAYLAND_DISPLAY", WAYLAND_DISPLAY);
    const shell = await chooseShell(electron);
    expect(shell).toMatchObject({ onChromium: false, onVirtualScreen: false });
    expect(shell.args.includes(byX11)).toBe(usesX11);
  }
});

test("where Electron can't be had or started, its own words say why", async () => {
  vi.stubEnv("DISPLAY", ":0");
  const refused = await electronThat(SANDBOX_REFUSED);
  const offline = await electronThat(
    undefined,
    `console.error("Error: 407 for", process.env.npm_config_arch, "\\n    at place"); process.exit(1)`,
  );
  const unavailable = `it needs HTTPS_PROXY.\n\n  Error: 407 for ${process.arch}`;

  vi.spyOn(process, "getuid").mockReturnValue(1000);
  vi.stubEnv("PATH", refused);
  await expect(chooseShell(refused)).rejects.toThrow(COMMANDS);
  await writeFile(join(refused, "chromium"), "", { mode: 0o755 });
  expect(await chooseShell(refused)).toMatchObject({
    notice: expect.stringMatching(COMMANDS),
    onChromium: true,
  });
  expect((await chooseShell(offline)).notice).toContain(
    `${unavailable}\n\norvanta opens in Chromium.`,
  );
  playPlatform("darwin");
  await expect(chooseShell(offline)).rejects.toThrow(unavailable);
});
