import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { capture, root } from "../lib/commands.ts";

const electron = join(root, "node_modules", "electron");

/** What shows the application's windows here. */
export interface Shell {
  readonly name: string;
  readonly env: Readonly<Record<string, string>>;
  readonly onChromium: boolean;
}

/** Electron where its binary is there or can be downloaded, otherwise an installed Chromium. */
export async function chooseShell(): Promise<Shell> {
  if (process.env.ELECTRON_OVERRIDE_DIST_PATH) {
    return { name: "the shell in ELECTRON_OVERRIDE_DIST_PATH", env: {}, onChromium: false };
  }
  if (hasElectronBinary() || (await downloadElectron())) {
    return { name: "Electron", env: {}, onChromium: false };
  }
  return {
    name: "Chromium, since Electron's own binary can't be downloaded here",
    env: { ELECTRON_OVERRIDE_DIST_PATH: join(root, "packages", "chromium-shell", "bin") },
    onChromium: true,
  };
}

function hasElectronBinary(): boolean {
  const pointer = join(electron, "path.txt");
  return existsSync(pointer) && existsSync(join(electron, "dist", readFileSync(pointer, "utf8")));
}

async function downloadElectron(): Promise<boolean> {
  const { code } = await capture(process.execPath, [join(electron, "install.js")]);
  return code === 0 && hasElectronBinary();
}
