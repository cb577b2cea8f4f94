import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { connectControl } from "@orvanta/chromium-shell/client";
import { packageScript, root } from "../lib/commands.ts";
import { kill, runningProcesses } from "../system/processes.ts";

const PAUSE_MS = 200;
const END_TIMEOUT_MS = 4000;
const KEPT_OUTPUT = 4000;

/** On Linux they stand before the desktop's own programs of these names. */
const OPENERS = join(import.meta.dirname, "openers");

export interface Launch {
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv & { readonly CHROMIUM_SHELL_CONTROL: string };
}

/** The running application, which may start itself anew: one process then follows the other. */
export interface Application {
  /** Resolves once no process follows any more, with the exit code of the first. */
  readonly ended: Promise<number>;
  /** The last that it wrote to its console. */
  output(): string;
  end(): Promise<void>;
}

export function openApplication(launch: Launch, { isAloud = false } = {}): Application {
  const first = startApplication(launch);
  let output = "";
  for (const stream of [first.stdout, first.stderr]) {
    stream.on("data", (text: Buffer) => {
      output = `${output}${text}`.slice(-KEPT_OUTPUT);
      if (isAloud) process.stdout.write(text);
    });
  }

  const remaining = () => runningProcesses().filter(({ session }) => session === first.pid);
  const isGone = () => (first.exitCode ?? first.signalCode) !== null && remaining().length === 0;
  let isEnding = false;
  const ended = once(first, "exit").then(async ([code]) => {
    if (code === 0 && !isEnding && process.platform !== "linux") await endOfEverything();
    while (remaining().length > 0) await sleep(PAUSE_MS);
    return (code as number | null) ?? 1;
  });

  return {
    ended,
    output: () => output.trim(),
    async end() {
      isEnding = true;
      // So the page can still store what it holds. One that hangs never answers.
      void askToExit(launch.env.CHROMIUM_SHELL_CONTROL).then((isAsked) => {
        // On Windows this ends everything at once.
        if (!isAsked) first.kill("SIGINT");
      });
      for (let pause = 0; !isGone() && pause < END_TIMEOUT_MS; pause += PAUSE_MS) {
        await sleep(PAUSE_MS);
      }
      endGroup(first);
      for (const { pid } of remaining()) kill(pid);
    },
  };
}

/** While the application runs, another start only brings its window to the front, and ends. */
export function startApplication({ args, env }: Launch) {
  // In a session of its own: by that one knows what belongs to it, also after it started anew.
  const application = spawn(process.execPath, [packageScript("electron"), ...args], {
    cwd: root,
    env: process.platform === "linux" ? { ...env, PATH: `${OPENERS}:${env.PATH}` } : env,
    detached: process.platform !== "win32",
    stdio: ["ignore", "pipe", "pipe"],
  });
  // It would stand still once nobody takes what it prints.
  for (const stream of [application.stdout, application.stderr]) stream.resume();
  return application;
}

/** Only Linux tells which processes belong together. */
function endOfEverything(): Promise<never> {
  console.log("\norvanta has ended or started itself anew. Ctrl+C ends its services.");
  return new Promise(() => {});
}

/** Only the Chromium layer can be asked. It alone finds an application that started itself anew. */
async function askToExit(controlSocket: string): Promise<boolean> {
  const control = await connectControl(controlSocket, 0).catch(() => undefined);
  if (!control) return false;
  await control.exit(0).catch(() => {});
  return true;
}

/** The HQ has a group of its own, and runs on. On Windows a Node takes its children with it. */
function endGroup({ pid, exitCode, signalCode }: ChildProcess): void {
  if (!pid || exitCode !== null || signalCode !== null) return;
  kill(process.platform === "win32" ? pid : -pid);
}
