import { spawn } from "node:child_process";
import { constants } from "node:os";

/**
 * Runs a command in this terminal and tells its exit code. It hands signals on, so that Ctrl+C ends
 * the command in its own way.
 *
 * @param {string} command
 * @param {readonly string[]} args
 * @param {import("node:child_process").SpawnOptions} options
 * @returns {Promise<number>}
 */
export function run(command, args, options) {
  return new Promise((resolve) => {
    const child = spawn(command, args, { stdio: "inherit", ...options });
    const forward = (/** @type {NodeJS.Signals} */ signal) => child.kill(signal);
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, forward);
    child.on("error", (error) => {
      console.error(error.message);
      resolve(1);
    });
    child.on("exit", (code, signal) =>
      resolve(code ?? 128 + (signal ? constants.signals[signal] : 1)),
    );
  });
}

/** @param {string} folder The packages that its lock file names are installed there. */
export function installPackages(folder) {
  // Called by its name, npm runs on the Node beside it on Windows, and not on the first of the path.
  const { npm_execpath: script = "" } = process.env;
  const npm = script.endsWith("npm-cli.js") ? `node "${script}"` : "npm";
  const options = "--include=dev --no-audit --no-fund --no-update-notifier --loglevel=error";
  return run(`${npm} ci ${options}`, [], {
    cwd: folder,
    // An older npm is told off by a newer Node.
    env: { ...process.env, NODE_NO_WARNINGS: "1" },
    shell: true,
  });
}

/**
 * The variables that keep what runs on this computer from being asked through the user's proxy.
 *
 * @param {NodeJS.ProcessEnv} env
 */
export function directHere({ NO_PROXY = "", no_proxy = NO_PROXY }) {
  const direct = [no_proxy, "127.0.0.1", "localhost"].filter(Boolean).join(",");
  return { NO_PROXY: direct, no_proxy: direct };
}
