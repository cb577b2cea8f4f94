import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from "node:child_process";
import { join } from "node:path";

export type Spawner = (
  command: string,
  args: readonly string[],
  options: SpawnOptions,
) => ChildProcess;

/** On Windows a program of the console would open a window of its own. */
export const defaultProcessSpawner: Spawner = (command, args, options) =>
  spawn(command, [...args], { ...options, windowsHide: true });

const INSPECTOR_GUARD = "--disable-sigusr1";

/**
 * Runs "node" as the runtime that ships with the application; from the sources, as the one on the
 * search path, which may be too old for the guard against foreign inspectors.
 */
export function makePackagedSpawner(deps: {
  readonly isPackaged: boolean;
  readonly resourcesPath: string;
  readonly spawn?: Spawner;
  readonly acceptsGuard?: (env: SpawnOptions["env"]) => boolean;
}): Spawner {
  const { spawn = defaultProcessSpawner, acceptsGuard = pathNodeAcceptsGuard } = deps;
  if (deps.isPackaged) {
    const runtime = shippedRuntime(deps.resourcesPath);
    return (command, args, options) => spawn(command === "node" ? runtime : command, args, options);
  }
  let dropsGuard: boolean | undefined;
  return (command, args, options) => {
    if (command !== "node" || !args.includes(INSPECTOR_GUARD)) return spawn(command, args, options);
    if (dropsGuard === undefined) {
      dropsGuard = !acceptsGuard(options.env);
      if (dropsGuard) console.warn(GUARD_REFUSED);
    }
    const accepted = dropsGuard ? args.filter((arg) => arg !== INSPECTOR_GUARD) : args;
    return spawn(command, accepted, options);
  };
}

const shippedRuntime = (resourcesPath: string) =>
  process.platform === "win32"
    ? join(resourcesPath, "runtime", "node.exe")
    : join(resourcesPath, "runtime", "bin", "node");

const GUARD_REFUSED =
  `[hq] The node on the search path rejects "${INSPECTOR_GUARD}", so the development HQ starts ` +
  "without it. Node 22.14.0 or later accepts it.";

/** A node that can't be started counts as accepting: the launch then tells what is wrong. */
function pathNodeAcceptsGuard(env: SpawnOptions["env"]): boolean {
  const trial = spawnSync("node", [INSPECTOR_GUARD, "-e", ""], {
    env,
    encoding: "utf8",
    windowsHide: true,
  });
  return !trial.stderr?.includes("bad option");
}
