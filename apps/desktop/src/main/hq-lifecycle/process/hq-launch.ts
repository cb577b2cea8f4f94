import type { ChildProcess } from "node:child_process";
import { closeSync, mkdirSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import type { IssuedGateway } from "../keychain/keychain-store.ts";
import type { FixedPorts } from "./fixed-ports.ts";
import { hqChildEnv } from "./hq-environment.ts";
import { hqEntryScript } from "./hq-program.ts";
import type { Spawner } from "./spawner.ts";

const HQ_SECRETS_FD = 3;
/** Begins what each start adds to the log. */
export const HQ_LOG_HEADER = "--- HQ starting at";

interface HqLaunch {
  readonly projectRoot: string;
  readonly dir: string;
  readonly ports: FixedPorts;
  readonly instanceId: string;
  readonly bearers: { readonly management: string; readonly chat: string };
  /** Without one it gets no relay. */
  readonly issued: IssuedGateway | null;
  readonly controlPlaneUrl: string;
}

export interface HqExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** An HQ that was started here, and what became of it. */
export interface LaunchedHq {
  readonly process: ChildProcess;
  spawnError?: Error;
  exit?: HqExit;
}

/** Starts the HQ as a process of its own that outlives the application. Nothing in here waits. */
export function launchHq(launch: HqLaunch, spawn: Spawner): LaunchedHq {
  const { management, chat } = launch.bearers;
  const relay = launch.issued?.dialToken;
  const bearers = { management, chat, ...(relay && { relay }) };
  const log = openLog(launch.dir, Object.keys(bearers));
  let hq: LaunchedHq;
  try {
    const child = spawn("node", launchArguments(launch), {
      env: hqChildEnv(process.env),
      stdio: ["ignore", log, log, "pipe"],
      detached: true,
    });
    hq = { process: child };
  } finally {
    closeSync(log);
  }
  hq.process.on("error", (error) => {
    hq.spawnError = error;
  });
  hq.process.on("exit", (code, signal) => {
    hq.exit = { code, signal };
  });
  hq.process.unref();
  handOverBearers(hq, bearers);
  return hq;
}

function launchArguments(launch: HqLaunch): string[] {
  const { issued, ports } = launch;
  return [
    // Keeps other programs of the user from opening an inspector in the HQ.
    "--disable-sigusr1",
    hqEntryScript(launch.projectRoot),
    "--management-port",
    String(ports.management ?? 0),
    "--channel-port",
    String(ports.channel ?? 0),
    "--hq-instance",
    launch.instanceId,
    "--secrets-fd",
    String(HQ_SECRETS_FD),
    "--data-dir",
    launch.dir,
    ...(issued
      ? [
          "--relay-url",
          `wss://${issued.gatewayId}.${issued.host}`,
          "--gateway-id",
          issued.gatewayId,
          "--control-plane-url",
          launch.controlPlaneUrl,
        ]
      : []),
  ];
}

function openLog(dir: string, bearerNames: readonly string[]): number {
  mkdirSync(join(dir, "logs"), { recursive: true });
  const log = openSync(join(dir, "logs", "hq.log"), "a");
  const names = bearerNames.join(", ");
  writeSync(log, `\n${HQ_LOG_HEADER} ${new Date().toISOString()}, bearers on fd 3: ${names} ---\n`);
  return log;
}

function handOverBearers(hq: LaunchedHq, bearers: object): void {
  const pipe = hq.process.stdio[HQ_SECRETS_FD];
  if (!pipe || !("end" in pipe)) {
    hq.spawnError = new Error("the HQ has no secrets pipe");
    return;
  }
  // The pipe breaks when the HQ ends, a moment before the exit that says more.
  pipe.on("error", () => undefined);
  pipe.end(`${JSON.stringify(bearers)}\n`);
}
