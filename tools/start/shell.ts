import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { capture, root } from "../lib/commands.ts";
import { canHave, chromium } from "../system/packages.ts";

const PROBE_TIMEOUT_MS = 60_000;
const SHOWN_LINES = 8;

/** What shows the application's windows here. */
export interface Shell {
  /** Says it in a sentence, and why it isn't Electron. */
  readonly notice: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly onChromium: boolean;
  readonly onVirtualScreen: boolean;
}

/** Electron where it runs or can be downloaded, otherwise an installed Chromium. */
export async function chooseShell(
  electron = join(root, "node_modules", "electron"),
): Promise<Shell> {
  // An editor's terminal may hand it down, and Electron would run as a mere Node.
  delete process.env.ELECTRON_RUN_AS_NODE;
  const { DISPLAY, WAYLAND_DISPLAY, ELECTRON_OVERRIDE_DIST_PATH } = process.env;
  const onLinux = process.platform === "linux";
  const args = [
    // Its sandbox refuses to run as root.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    // Wayland lets no program place its windows or keep one above the others.
    ...(onLinux && DISPLAY ? ["--ozone-platform=x11"] : []),
  ];
  const electronShell: Shell = {
    notice: `orvanta opens in ${ELECTRON_OVERRIDE_DIST_PATH || "Electron"}.`,
    args,
    env: {},
    onChromium: false,
    onVirtualScreen: onLinux && !DISPLAY && !WAYLAND_DISPLAY,
  };
  if (ELECTRON_OVERRIDE_DIST_PATH) return electronShell;

  // Only the layer lets one look at a window without a screen.
  const obstacle = electronShell.onVirtualScreen
    ? "This computer has no screen."
    : await electronObstacle(electron, args);
  if (!obstacle) return electronShell;
  if (!onLinux) throw new Error(obstacle);
  if (!electronShell.onVirtualScreen && !canHave(chromium)) {
    throw new Error(`${obstacle}\n\nAn installed Chromium would do as well.`);
  }
  return {
    notice: `${obstacle}\n\norvanta opens in Chromium${DISPLAY ? "" : " on a virtual screen"}.`,
    args: [],
    env: { ELECTRON_OVERRIDE_DIST_PATH: join(root, "packages", "chromium-shell", "bin") },
    onChromium: true,
    onVirtualScreen: !DISPLAY,
  };
}

/** What keeps Electron from running here, in its own words; nothing where it runs. */
async function electronObstacle(folder: string, args: readonly string[]) {
  let program = electronProgram(folder);
  if (!program) {
    const { output } = await downloadElectron(folder);
    program = electronProgram(folder);
    if (!program) {
      return `Electron can't be downloaded. Behind a proxy it needs HTTPS_PROXY.\n\n${lastLines(output)}`;
    }
  }
  const { code, output } = await capture(program, [...args, "--version"], {
    timeout: PROBE_TIMEOUT_MS,
  });
  if (code === 0) return undefined;
  const sandbox = join(dirname(program), "chrome-sandbox");
  const remedy = output.includes("chrome-sandbox")
    ? `\n\nThese two commands do that:\n\n  sudo chown root:root "${sandbox}"\n  sudo chmod 4755 "${sandbox}"`
    : "";
  return `Electron doesn't start here:\n\n${lastLines(output)}${remedy}`;
}

function electronProgram(folder: string): string | undefined {
  const pointer = join(folder, "path.txt");
  if (!existsSync(pointer)) return undefined;
  const program = join(folder, "dist", readFileSync(pointer, "utf8"));
  return existsSync(program) ? program : undefined;
}

async function downloadElectron(folder: string) {
  const notice = setTimeout(() => console.log("Downloading Electron…"), 2000);
  const download = await capture(process.execPath, [join(folder, "install.js")], {
    // Through the proxy that the environment names, if any.
    env: {
      ...process.env,
      ELECTRON_GET_USE_PROXY: "true",
      // The packages were installed for this Node's processor. On a Mac where it is translated, another
      // Electron would be taken, and find no keychain module of its own.
      npm_config_arch: process.arch,
    },
  });
  clearTimeout(notice);
  return download;
}

/** The end of what a program printed, without the places in its code. */
const lastLines = (output: string) =>
  output
    .split("\n")
    .filter((line) => line.trim() && !/^\s+at /.test(line))
    .slice(-SHOWN_LINES)
    .map((line) => `  ${line.trimEnd()}`)
    .join("\n");
