import type { ChildProcess } from "node:child_process";
import { closeSync, mkdirSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import type { IssuedGateway } from "../keychain/issued-gateway.ts";
import { hqChildEnv } from "./hq-environment.ts";
import { hqEntryScript } from "./hq-program.ts";
import type { Spawner } from "./spawner.ts";

const HQ_SECRETS_FD = 3;
/** Begins what each start adds to the log. */
export const HQ_LOG_HEADER = "--- HQ starting at";

interface HqBearers {
  readonly management: string;
  readonly chat: string;
  readonly relay?: string;
}

interface HqLaunch {
  readonly projectRoot: string;
  readonly dir: string;
  /** 0 lets the HQ pick one. */
  readonly managementPort: number;
  readonly channelPort: number;
  readonly instanceId: string;
  readonly bearers: Omit<HqBearers, "relay">;
  readonly relay?: { readonly issued: IssuedGateway; readonly controlPlaneUrl: string };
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
  const bearers = bearersOf(launch);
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
  const { relay } = launch;
  return [
    // Keeps other programs of the user from opening an inspector in the HQ.
    "--disable-sigusr1",
    hqEntryScript(launch.projectRoot),
    "--management-port",
    String(launch.managementPort),
    "--channel-port",
    String(launch.channelPort),
    "--hq-instance",
    launch.instanceId,
    "--secrets-fd",
    String(HQ_SECRETS_FD),
    "--data-dir",
    launch.dir,
    ...(relay
      ? [
          "--relay-url",
          `wss://${relay.issued.gatewayId}.${relay.issued.host}`,
          "--gateway-id",
          relay.issued.gatewayId,
          "--control-plane-url",
          relay.controlPlaneUrl,
        ]
      : []),
  ];
}

function bearersOf({ bearers: { management, chat }, relay }: HqLaunch): HqBearers {
  const dialToken = relay?.issued.dialToken;
  return { management, chat, ...(dialToken ? { relay: dialToken } : {}) };
}

function openLog(dir: string, bearerNames: readonly string[]): number {
  mkdirSync(join(dir, "logs"), { recursive: true });
  const log = openSync(join(dir, "logs", "hq.log"), "a");
  const names = bearerNames.join(", ");
  writeSync(log, `\n${HQ_LOG_HEADER} ${new Date().toISOString()}, bearers on fd 3: ${names} ---\n`);
  return log;
}

function handOverBearers(hq: LaunchedHq, bearers: HqBearers): void {
  const pipe = hq.process.stdio[HQ_SECRETS_FD];
  if (!pipe || !("end" in pipe)) {
    hq.spawnError = new Error("the HQ has no secrets pipe");
    return;
  }
  // It breaks when the HQ ends, a moment before the exit that says more.
  pipe.on("error", () => undefined);
  pipe.end(`${JSON.stringify(bearers)}\n`);
}
