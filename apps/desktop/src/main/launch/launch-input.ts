import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "../../shared/records.ts";
import type { RendererChannel } from "../../shared/renderer-channel.ts";

const PROCESS_SERIAL_NUMBER = /^-psn_\d+_\d+$/;

/** These variables would write session keys or page content to a file or the console. */
const REFUSED_VARIABLES = [
  "SSLKEYLOGFILE",
  "ELECTRON_ENABLE_LOGGING",
  "ELECTRON_LOG_FILE",
  "ELECTRON_ENABLE_STACK_DUMPING",
];

export interface LaunchInput {
  readonly packaged: boolean;
  readonly compiledChannel: RendererChannel["channel"];
  /** What the build wrote beside the main script. */
  readonly environment: string | undefined;
  readonly platform: NodeJS.Platform;
  readonly argv: readonly string[];
  readonly env: NodeJS.ProcessEnv;
}

/** The name of the first argument or variable that a packaged production build refuses. */
export function refusedLaunchInput(input: LaunchInput): string | undefined {
  if (!input.packaged || input.compiledChannel === "qa" || input.environment === "staging") {
    return undefined;
  }
  const allowed = (argument: string) =>
    !argument.startsWith("-") ||
    PROCESS_SERIAL_NUMBER.test(argument) ||
    givenBySystem(input).includes(argument);
  const refused = input.argv.slice(1).find((argument) => !allowed(argument));
  if (refused !== undefined) return refused.split("=", 1)[0];
  return REFUSED_VARIABLES.find((name) => input.env[name] !== undefined);
}

function givenBySystem({ platform, env }: LaunchInput): readonly string[] {
  // By its installer after an update, and for a click on a notice that an earlier run has left behind.
  if (platform === "win32") return ["--updated", "-Embedding"];
  // By an AppImage's menu entry: its files can't have the rights that the sandbox may need.
  return env.APPIMAGE ? ["--no-sandbox"] : [];
}

export function stopOnRefusedLaunchInput(
  input: LaunchInput,
  showErrorBox: (title: string, text: string) => void,
  exit: (code: number) => void,
): void {
  const name = refusedLaunchInput(input);
  if (name === undefined) return;
  console.error(`[km] Refusing to start: unsupported launch input ${name}`);
  showErrorBox(
    "orvanta cannot start",
    `Remove the setting below, then open orvanta again.\n\n${name}`,
  );
  exit(1);
}

/** The environment that the build wrote into its folder, or none. */
export function bakedDesktopEnvironment(folder: string): string | undefined {
  try {
    const record: unknown = JSON.parse(
      readFileSync(join(folder, "desktop-environment.json"), "utf8"),
    );
    return isRecord(record) && typeof record.environment === "string"
      ? record.environment
      : undefined;
  } catch {
    return undefined;
  }
}
