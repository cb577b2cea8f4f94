import { spawn } from "node:child_process";
import { quietTimeout } from "../../lib/timers.ts";
import type { Deployment } from "./deploy-request.ts";

/** A failing build can print without end; its last lines say why. */
const KEPT_CHARACTERS = 64 * 1024;

/** How long the last output of `ssh` is still read after its end. */
const LAST_WORDS_MS = 1000;

const NO_SSH = '"ssh" is not installed on this computer. Install OpenSSH, then deploy again.';

export interface SshResult {
  /** The script's exit code, or 255 when `ssh` itself failed. */
  readonly code: number | null;
  readonly errorOutput: string;
}

/** Fails only when `ssh` can't be started or the signal ends it. */
export type SshRunner = (
  args: readonly string[],
  script: string,
  signal: AbortSignal,
) => Promise<SshResult>;

/** What leads to the server. */
export const sshTarget = ({ host, user, sshPort, sshKeyPath }: Deployment): string[] => [
  ...(sshPort ? ["-p", String(sshPort)] : []),
  ...(sshKeyPath ? ["-i", sshKeyPath] : []),
  user ? `${user}@${host}` : host,
];

export function buildSshArgs(deployment: Deployment): string[] {
  return [
    // During a long build `ssh` only listens, and would wait for hours on a line that was lost.
    "-o",
    "ServerAliveInterval=15",
    // On Windows `ssh` would ask its questions in a console that nobody sees, and wait for ever.
    ...(process.platform === "win32" ? ["-o", "BatchMode=yes"] : []),
    ...sshTarget(deployment),
    "bash -s",
  ];
}

export const defaultSshRunner: SshRunner = (args, script, signal) =>
  new Promise((resolve, reject) => {
    const ssh = spawn("ssh", args, {
      stdio: ["pipe", "ignore", "pipe"],
      signal,
      windowsHide: true,
      // Otherwise it would ask its questions in the terminal that started the application.
      detached: process.platform !== "win32",
    });
    let errorOutput = "";
    ssh.on("error", (error: NodeJS.ErrnoException) =>
      reject(error.code === "ENOENT" ? new Error(NO_SSH, { cause: error }) : error),
    );
    const end = (code: number | null) => resolve({ code, errorOutput });
    ssh.on("close", end);
    // The user may have set `ssh` to keep its connection for later calls. The process that does so
    // can hold the error output open for hours.
    ssh.on("exit", (code) => quietTimeout(() => end(code), LAST_WORDS_MS));
    ssh.stderr.setEncoding("utf8").on("data", (text: string) => {
      errorOutput = (errorOutput + text).slice(-KEPT_CHARACTERS);
    });
    // Without a connection `ssh` ends before it has read the script. Its exit code tells of that.
    ssh.stdin.on("error", () => undefined);
    ssh.stdin.end(script);
  });
