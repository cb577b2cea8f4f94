import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { RENDERER_CHANNEL } from "../../apps/desktop/src/main/launch/build-identity.ts";
import { devAppName } from "../../apps/desktop/src/main/launch/user-data.ts";
import { errorMessage } from "../../apps/desktop/src/main/lib/error-message.ts";
import manifest from "../../package.json" with { type: "json" };
import { packageScript, root } from "../lib/commands.ts";
import type { Launch } from "./application.ts";

/** What a start by the desktop has to know, to be the same application on the same Node. */
const PASSED_ON = ["PATH", "KM_DATA_DIR", "XDG_CONFIG_HOME", "ELECTRON_OVERRIDE_DIST_PATH"];

/**
 * Tells a Linux desktop the window's icon, and whom to start for a link that ends a sign-in in the
 * browser. That start only hands the link over to the application that runs: the answer takes the entry
 * away again, or a late link would open one without its services.
 */
export async function writeDesktopEntry({ args, env }: Launch): Promise<() => Promise<void>> {
  const folder = join(env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
  const settings = PASSED_ON.flatMap((name) => (env[name] ? `${name}=${env[name]}` : []));
  const command = ["env", ...settings, process.execPath, packageScript("electron"), ...args];
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${manifest.productName}`,
    `Icon=${join(root, "apps/desktop/build/icon.png")}`,
    `Path=${root}`,
    `Exec=${command.map(quote).join(" ")} %u`,
    `StartupWMClass=${devAppName(manifest.productName, env)}`,
    `MimeType=x-scheme-handler/${RENDERER_CHANNEL.scheme};`,
    "NoDisplay=true",
    "SingleMainWindow=true",
  ];
  const file = join(folder, manifest.desktopName);
  const text = `${entry.join("\n")}\n`;
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(file, text);
  } catch (error) {
    console.log(`A sign-in with Google or Apple won't lead back here: ${errorMessage(error)}`);
  }
  return async () => {
    // One that was started later, for other data, may have written its own.
    const current = await readFile(file, "utf8").catch(() => undefined);
    if (current === text) await rm(file, { force: true });
  };
}

/** A quoted argument of such a file: its own escapes, and a backslash doubled once more. */
const quote = (text: string) =>
  `"${text
    .replaceAll(/["`$\\]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
