import { bounded } from "../../lib/in-background.ts";
import { readDesktopState } from "../data-home/desktop-state.ts";
import { hqInstanceMarker, readHqInstanceId } from "../process/instance-id.ts";
import {
  commandLineHqPids,
  listProcessCommandLines,
  type ProcessCommandLine,
} from "../process/process-listing.ts";
import { provenHqPid, readPortsFile } from "../process/running-files.ts";
import { lockedHqHealth } from "./hq-client.ts";
import { type HqContext, managementToken } from "./hq-context.ts";
import { HqHangsError, type Operation } from "./operation.ts";
import { clearStoppedHqRecords } from "./records.ts";
import { answeringHqPid, shutdownStaleProcess } from "./shut-down.ts";

const STOP_BEARER_TIMEOUT_MS = 3000;

/** Stops this folder's HQ. While one of its processes is alive, the records stay. */
export async function stopHq(hq: HqContext): Promise<void> {
  const listing = listProcessCommandLines();
  const bearer = bounded(() => managementToken(hq), null, STOP_BEARER_TIMEOUT_MS);
  const pid = await findHqPid(hq);
  if (pid && !(await shutdownStaleProcess(hq, pid, bearer))) return warnAlive(pid);
  const others = await endUnrecordedHqs(hq, await listing, await bearer, pid);
  if (others === "alive") return;
  hq.observed = undefined;
  await clearStoppedHqRecords(hq);
}

/** What a restart does with an HQ that doesn't answer: it may only be busy. */
export type SilentHq = "spared" | "ended";

/**
 * Ends the HQ of the folder, so that a start brings up a new one. The records stay until then: by
 * them an HQ that doesn't come back is found gone.
 */
export async function stopForRestart(
  hq: HqContext,
  run: Operation,
  { bearer, silentHq }: { readonly bearer: string | null; readonly silentHq: SilentHq },
): Promise<void> {
  if (silentHq === "spared") {
    const asked = await lockedHqHealth(hq, run, () => answeringHqPid(hq));
    if (asked.type === "silent") throw new HqHangsError(asked.error);
  }
  const pid = await run.wait(findHqPid(hq));
  if (pid && !(await run.wait(shutdownStaleProcess(hq, pid, bearer)))) {
    throw new Error("The HQ is still running. It could not be restarted. Try again.");
  }
}

/** Ends the listed HQs of this folder but the one that is known. */
export async function endUnrecordedHqs(
  hq: HqContext,
  listing: readonly ProcessCommandLine[],
  bearer: string | null,
  known?: number | null,
): Promise<"none" | "ended" | "alive"> {
  const { dir } = hq.folder;
  const instanceId = (await readHqInstanceId(dir)) ?? hq.instanceId;
  const ids = [instanceId, bearer && hqInstanceMarker(bearer)].filter(
    (id) => typeof id === "string",
  );
  const listed = commandLineHqPids(listing, dir, ids).filter((pid) => pid !== known);
  for (const pid of listed) {
    if (!hq.killer.isAlive(pid)) continue;
    // The listing is old by now, and the id may name another process.
    const isStillHq = commandLineHqPids(await listProcessCommandLines(pid), dir, ids).length > 0;
    if (!isStillHq || (await shutdownStaleProcess(hq, pid))) continue;
    warnAlive(pid);
    return "alive";
  }
  return listed.length > 0 ? "ended" : "none";
}

const warnAlive = (pid: number) =>
  console.warn(`[gateway-supervisor] HQ pid ${pid} is still alive after stop`);

/** The process that is proven to be this folder's HQ, by the best proof there is. */
async function findHqPid(hq: HqContext): Promise<number | null> {
  const childPid = hq.child?.process.pid;
  if (childPid && hq.killer.isAlive(childPid)) return childPid;
  // An HQ that hangs is found by its lock.
  return (await answeringHqPid(hq).catch(() => null)) ?? provenHqPid(hq.folder.dir);
}

/** Whether an HQ should run and doesn't. After a stop that the user wanted there are no records. */
export async function recordedHqGone({ folder, killer }: HqContext): Promise<boolean> {
  const records = [await readPortsFile(folder.dir), await readDesktopState(folder.dir)];
  const pids = records.flatMap((record) => (record ? [record.pid] : []));
  return pids.length > 0 && !pids.some(killer.isAlive);
}
