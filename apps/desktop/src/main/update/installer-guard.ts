import { posix } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { MessageBoxOptions } from "electron";
import { type RunTool, runTool } from "../lib/system-tool.ts";

const PS_TIMEOUT_MS = 2000;
/** The installer opens the new version as its last step, and needs a moment to end. */
const GRACE_MS = 3000;
/** From the folder of the application's executable. */
const INSTALLER = "../Frameworks/Squirrel.framework/Resources/ShipIt";

export const INSTALLER_RUNNING_DIALOG = {
  type: "info",
  buttons: ["Quit"],
  message: "orvanta is installing an update",
  detail: "This takes a few minutes. If orvanta does not open by itself after that, open it again.",
} satisfies MessageBoxOptions;

/** On macOS: whether the bundle is being replaced right now. A start would make that fail. */
export async function updateInstalling(
  executable: string,
  run: RunTool = runTool,
  wait: (milliseconds: number) => Promise<unknown> = sleep,
): Promise<boolean> {
  const installer = posix.join(posix.dirname(executable), INSTALLER);
  const installerRuns = async () => {
    const commands = await run("/bin/ps", ["-axww", "-o", "command="], {
      timeout: PS_TIMEOUT_MS,
      maxBuffer: 16 * 1024 * 1024,
      env: { LC_ALL: "en_US.UTF-8" },
    }).catch(() => "");
    return commands.split("\n").some((command) => command.trim().startsWith(`${installer} `));
  };
  if (!(await installerRuns())) return false;
  await wait(GRACE_MS);
  return installerRuns();
}
