import { spawn } from "node:child_process";
import { readSync } from "node:fs";
import { application, executable } from "./application.ts";

const WAIT = "CHROMIUM_SHELL_WAIT";
/** The end of a pipe whose other end the old process holds until it has gone. */
const PIPE = 3;

/** Starts the application anew; the new process begins only when this one has ended. */
export function startSuccessor(args: string[]) {
  const location = application.isPackaged ? [application.folder] : [];
  const child = spawn(executable, [...location, ...args], {
    env: { ...process.env, [WAIT]: "1" },
    stdio: ["ignore", "inherit", "inherit", "pipe"],
  });
  child.unref();
}

export function waitForPredecessor() {
  if (!process.env[WAIT]) return;
  delete process.env[WAIT];
  readSync(PIPE, Buffer.alloc(1));
}
