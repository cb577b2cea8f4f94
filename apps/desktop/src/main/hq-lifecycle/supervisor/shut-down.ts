import { setTimeout as delay } from "node:timers/promises";
import { listProcessTable, type ProcessTableRow } from "../process/process-listing.ts";
import { readPortsFile, servingHq } from "../process/running-files.ts";
import { localClient } from "./hq-client.ts";
import type { HqContext } from "./hq-context.ts";

/**
 * The process of the folder's HQ, which must answer at its port. What the answer says of itself isn't
 * enough: anyone can repeat it, and would choose which process is ended.
 */
export async function answeringHqPid(hq: HqContext): Promise<number> {
  const { dir } = hq.folder;
  const ports = await readPortsFile(dir);
  if (ports) {
    const health = await localClient(hq, ports.managementPort, "")
      .health()
      .catch(() => null);
    const isOwner = health?.startedAt === ports.startedAt;
    if (isOwner && (await servingHq(dir))?.pid === ports.pid) return ports.pid;
  }
  throw new Error(`The HQ (pid ${ports?.pid}) does not answer.`);
}

/** Ends a process that was proven to be the HQ, the kind way first; answers whether it is gone. */
export async function shutdownStaleProcess(
  hq: HqContext,
  pid: number,
  bearer: string | null | Promise<string | null> = null,
): Promise<boolean> {
  const { killer } = hq;
  if (hq.child?.process.pid === pid) hq.signalledHere.add(hq.child.process);
  const serving = await servingHq(hq.folder.dir);
  const isAsked =
    serving?.pid === pid && (await askToStop(hq, serving.managementPort, await bearer));
  const hasEnded = isAsked && killer.everySignalKills && (await ended(hq, pid, 5000, 300));
  if (!hasEnded && !trySignal(() => killer.signal(pid, "SIGTERM"))) return !killer.isAlive(pid);
  if (!(await ended(hq, pid, 5000, 300))) {
    console.warn(`[gateway-supervisor] stale PID ${pid} ignored SIGTERM; escalating to SIGKILL`);
    const children = (await listProcessTable()).filter(({ ppid }) => ppid === pid);
    trySignal(() => killer.signal(pid, "SIGKILL"));
    await ended(hq, pid, 2000, 100);
    if (children.length > 0) await killOrphanGroups(hq, pid, children);
  }
  // The ports and the folder's lock may be free a little later than the process id.
  await delay(500);
  return !killer.isAlive(pid);
}

/** Whether the HQ has agreed. */
async function askToStop(hq: HqContext, port: number, bearer: string | null): Promise<boolean> {
  if (!bearer) return false;
  return localClient(hq, port, bearer)
    .shutDown()
    .then(
      () => true,
      () => false,
    );
}

async function ended(
  { killer }: HqContext,
  pid: number,
  timeoutMs: number,
  pollMs: number,
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (killer.isAlive(pid)) {
    if (performance.now() >= deadline) return false;
    await delay(pollMs);
  }
  return true;
}

/**
 * The HQ's tools lead process groups of their own and outlive a killed HQ. Only what still runs as
 * it did before the kill is signalled: a process id may have been given to someone else meanwhile.
 */
async function killOrphanGroups(
  { killer }: HqContext,
  hqPid: number,
  children: readonly ProcessTableRow[],
): Promise<void> {
  for (const group of orphanGroups(hqPid, children, await listProcessTable())) {
    trySignal(() => killer.signalGroup(group, "SIGKILL"));
  }
}

export function orphanGroups(
  hqPid: number,
  children: readonly ProcessTableRow[],
  now: readonly ProcessTableRow[],
): Set<number> {
  const survivors = children.filter((child) =>
    now.some(
      ({ pid, pgid, started }) =>
        pid === child.pid && pgid === child.pgid && started === child.started,
    ),
  );
  return new Set(
    survivors.filter(({ pid, pgid }) => pgid === pid || pgid === hqPid).map(({ pgid }) => pgid),
  );
}

function trySignal(send: () => void): boolean {
  try {
    send();
    return true;
  } catch {
    return false;
  }
}
