import { stat } from "node:fs/promises";
import { hostname, uptime } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { number, type Read, readAs, reads, record, such, text } from "../../../shared/reader.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { readSmallFile } from "../../lib/files.ts";
import { getProcessIdentity } from "./process-identity.ts";
import { isProcessId, processAlive } from "./signals.ts";

/** "ports.json": where the HQ of a folder listens, by its own word. */
export type PortsFile = Read<typeof portsFile>;
const port = such(number, Number.isInteger);
const portsFile = record({
  managementPort: port,
  channelPort: port,
  pid: reads(isProcessId),
  startedAt: text,
});

export async function readPortsFile(dir: string): Promise<PortsFile | null> {
  const value = parseJson(await readSmallFile(join(dir, "ports.json")).catch(() => ""));
  return value === undefined ? null : (readAs("ports.json", value, portsFile) ?? null);
}

/** The process that "hq.lock" names: still the same one, another with its id, or nobody can say. */
export interface LockedHq extends PortsFile {
  readonly identity: "same" | "other" | "unknown";
}

export interface LockChecks {
  readonly identity?: (pid: number, startedAt: string) => Promise<string | null>;
  readonly isAlive?: (pid: number) => boolean;
}

const readLock = async (dir: string): Promise<unknown> =>
  parseJson(await readSmallFile(join(dir, "hq.lock")).catch(() => ""));

/**
 * Whether an HQ of another computer uses the folder, which may lie on a shared disk. This one's own
 * name may change with its network.
 */
export async function isLockedElsewhere(dir: string, checks?: LockChecks): Promise<boolean> {
  const lock = await readLock(dir);
  const isNamed = isRecord(lock) && typeof lock.computer === "string";
  return isNamed && lock.computer !== hostname() && (await provenHqPid(dir, checks)) === null;
}

export async function lockedHq(
  dir: string,
  { identity = getProcessIdentity }: LockChecks = {},
): Promise<LockedHq | null> {
  const ports = await readPortsFile(dir);
  if (!ports) return null;
  const lock = await readLock(dir);
  if (!isRecord(lock) || lock.pid !== ports.pid || lock.startedAt !== ports.startedAt) return null;
  const now = await identity(ports.pid, ports.startedAt);
  const isSame = now !== null && lock.processIdentity === now;
  // Process ids start anew with each boot: an older lock counts only with the process's identity.
  // With that it always counts, since a clock that was set makes a lock look older.
  const writtenAt = await stat(join(dir, "hq.lock")).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );
  const bootTimeMs = Date.now() - uptime() * 1000;
  if (writtenAt < bootTimeMs && !isSame) return null;
  if (!lock.processIdentity || !now) return { ...ports, identity: "unknown" };
  return { ...ports, identity: isSame ? "same" : "other" };
}

export async function provenHqPid(dir: string, checks?: LockChecks): Promise<number | null> {
  const locked = await lockedHq(dir, checks);
  return locked?.identity === "same" ? locked.pid : null;
}

/**
 * The HQ of a folder while its own process lives: nobody else can answer at its ports as long as it
 * does. No key goes to an HQ of this computer that isn't named here.
 */
export async function servingHq(
  dir: string,
  checks: LockChecks = { identity: recentIdentity },
): Promise<PortsFile | null> {
  const { isAlive = processAlive } = checks;
  const locked = await lockedHq(dir, checks);
  return locked && locked.identity !== "other" && isAlive(locked.pid) ? locked : null;
}

/** On Windows a look takes half a second of a processor. */
const LOOK_COUNTS_MS = process.platform === "win32" ? 60_000 : 5000;
let lastLook = { hq: "", identity: Promise.resolve<string | null>(null), until: 0 };

/**
 * Some systems start a program to tell it, and this is asked before every request. Whether the
 * process still lives must be asked anew each time: its port is free the moment it ends. The next HQ
 * has a look of its own, since Windows may give it the same process id.
 */
function recentIdentity(pid: number, startedAt: string): Promise<string | null> {
  const hq = `${pid} ${startedAt}`;
  if (lastLook.hq !== hq || performance.now() >= lastLook.until) {
    lastLook = {
      hq,
      identity: getProcessIdentity(pid),
      until: performance.now() + LOOK_COUNTS_MS,
    };
  }
  return lastLook.identity;
}

/** Whether no live HQ holds the folder, waiting for it a little; in doubt the HQ still runs. */
export async function hqStopped(
  dir: string,
  { timeoutMs = 2000, ...checks }: LockChecks & { timeoutMs?: number } = {},
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (await servingHq(dir, checks)) {
    if (performance.now() >= deadline) return false;
    await delay(200);
  }
  return true;
}
