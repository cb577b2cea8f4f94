import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { capture, root } from "../lib/commands.ts";

const electron = join(root, "node_modules", "electron");
const PROBE_TIMEOUT_MS = 60_000;

/** What shows the application's windows here. */
export interface Shell {
  /** Says it in a sentence: "orvanta opens in …". */
  readonly name: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly onChromium: boolean;
}

const electronShell: Shell = {
  name: "Electron",
  // Its sandbox refuses to run as root.
  args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  env: {},
  onChromium: false,
};

/** Electron where it runs or can be downloaded, otherwise an installed Chromium. */
export async function chooseShell(hasScreen: boolean): Promise<Shell> {
  if (process.env.ELECTRON_OVERRIDE_DIST_PATH) {
    return { ...electronShell, name: "what ELECTRON_OVERRIDE_DIST_PATH names" };
  }
  // Only the layer lets one look at a window without a screen.
  if (hasScreen && (await hasElectron())) return electronShell;
  if (process.platform !== "linux") {
    throw new Error("Electron can't be downloaded. Is this computer connected to the internet?");
  }
  return {
    name: hasScreen
      ? "Chromium, since Electron can't be had or started here"
      : "Chromium on a virtual screen, since this computer has no real one",
    args: [],
    env: { ELECTRON_OVERRIDE_DIST_PATH: join(root, "packages", "chromium-shell", "bin") },
    onChromium: true,
  };
}

/** A downloaded program may still lack libraries of the system, or the right to its sandbox. */
async function hasElectron(): Promise<boolean> {
  const program = electronProgram() ?? (await downloadElectron());
  if (!program) return false;
  const args = [...electronShell.args, "--version"];
  return (await capture(program, args, { timeout: PROBE_TIMEOUT_MS })).code === 0;
}

function electronProgram(): string | undefined {
  const pointer = join(electron, "path.txt");
  if (!existsSync(pointer)) return undefined;
  const program = join(electron, "dist", readFileSync(pointer, "utf8"));
  return existsSync(program) ? program : undefined;
}

async function downloadElectron(): Promise<string | undefined> {
  const notice = setTimeout(() => console.log("Downloading Electron…"), 2000);
  await capture(process.execPath, [join(electron, "install.js")]);
  clearTimeout(notice);
  return electronProgram();
}
