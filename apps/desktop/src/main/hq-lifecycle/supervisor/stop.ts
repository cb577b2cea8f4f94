import { bounded } from "../../lib/bounded.ts";
import { readDesktopState } from "../data-home/desktop-state.ts";
import { hqInstanceMarker, readHqInstanceId } from "../process/instance-id.ts";
import {
  commandLineHqPids,
  listProcessCommandLines,
  type ProcessCommandLine,
} from "../process/process-listing.ts";
import { provenHqPid, readPortsFile } from "../process/running-files.ts";
import { type HqContext, managementToken } from "./hq-context.ts";
import { unstoppable } from "./operation.ts";
import { clearStoppedHqRecords } from "./records.ts";
import { isAnswering, shutdownStaleProcess } from "./shut-down.ts";

const STOP_BEARER_TIMEOUT_MS = 3000;

interface StopTarget {
  readonly pid: number;
  /** Where it can be asked to stop. */
  readonly port?: number;
}

/** Stops this folder's HQ. While one of its processes is alive, the records stay. */
export async function stopHq(hq: HqContext): Promise<void> {
  const listing = listProcessCommandLines();
  const reading = bounded(() => managementToken(hq), null, STOP_BEARER_TIMEOUT_MS);
  const target = await findStopTarget(hq);

  if (target) {
    const { pid, port } = target;
    const bearer = port ? await reading : null;
    const graceful = port && bearer ? { port, bearer } : undefined;
    if (!(await shutdownStaleProcess(hq, pid, graceful))) return warnAlive(pid);
  }

  if (await endUnrecordedHqs(hq, await listing, await reading, target?.pid)) {
    await clearStoppedHqRecords(hq, unstoppable);
  }
}

/** Ends the listed HQs of this folder but the one that is known; answers whether they are gone. */
export async function endUnrecordedHqs(
  hq: HqContext,
  listing: readonly ProcessCommandLine[],
  bearer: string | null,
  known?: number,
): Promise<boolean> {
  const { dir } = hq.folder;
  const instanceId = (await readHqInstanceId(dir)) ?? hq.instanceId;
  const ids = [instanceId, bearer && hqInstanceMarker(bearer)].filter(
    (id) => typeof id === "string",
  );
  for (const pid of commandLineHqPids(listing, dir, ids)) {
    if (pid === known || !hq.killer.isAlive(pid)) continue;
    // The listing is old by now, and the id may name another process.
    const isStillHq = commandLineHqPids(await listProcessCommandLines(pid), dir, ids).length > 0;
    if (!isStillHq || (await shutdownStaleProcess(hq, pid))) continue;
    warnAlive(pid);
    return false;
  }
  return true;
}

const warnAlive = (pid: number) =>
  console.warn(`[gateway-supervisor] HQ pid ${pid} is still alive after stop`);

/** The process that is proven to be this folder's HQ, by the best proof there is. */
async function findStopTarget(hq: HqContext): Promise<StopTarget | null> {
  const { child, killer } = hq;
  const { dir } = hq.folder;
  const [state, ports] = [await readDesktopState(dir), await readPortsFile(dir)];
  const alive = (target: StopTarget) => (killer.isAlive(target.pid) ? target : null);

  const childPid = child?.process.pid;
  if (childPid && killer.isAlive(childPid)) {
    const port =
      ports?.pid === childPid ? ports.managementPort : state?.pid === childPid ? state.port : 0;
    return port ? { pid: childPid, port } : { pid: childPid };
  }
  if (state && (await isAnswering(hq, state))) return state;
  // This finds an HQ that hangs.
  const pid = await provenHqPid(dir);
  return pid && ports ? alive({ pid, port: ports.managementPort }) : null;
}

/** Whether one should run and doesn't: a stop that the user wanted leaves no records. */
export async function recordedHqGone({ folder, killer }: HqContext): Promise<boolean> {
  const records = [await readPortsFile(folder.dir), await readDesktopState(folder.dir)];
  const pids = records.flatMap((record) => (record ? [record.pid] : []));
  return pids.length > 0 && !pids.some(killer.isAlive);
}
