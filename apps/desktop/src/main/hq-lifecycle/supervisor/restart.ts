import { readDesktopState } from "../data-home/desktop-state.ts";
import { readPortsFile } from "../process/running-files.ts";
import { lockedHqHealth } from "./hq-client.ts";
import { type HqContext, managementToken } from "./hq-context.ts";
import type { Operation } from "./operation.ts";
import { clearStoppedHqRecords } from "./records.ts";
import { answeringHqPid, shutdownStaleProcess } from "./shut-down.ts";

interface RecordedHq {
  readonly pid: number;
  readonly startedAt: string;
  readonly port: number;
}

/** Ends the recorded HQ, so that a start brings up a new one. */
export async function stopForRestart(hq: HqContext, run: Operation): Promise<void> {
  const recorded = await run.wait(readRecordedHq(hq.folder.dir));
  if (!recorded) return;
  const answer = await lockedHqHealth(hq, run, () => ownerOf(hq, recorded));
  const pid = answer.type === "answer" ? answer.value : recorded.pid;
  if (hq.killer.isAlive(pid)) {
    if (answer.type !== "answer") {
      throw new Error(`The HQ (pid ${pid}) does not answer. Quit orvanta, then try again.`);
    }
    const bearer = await run.wait(managementToken(hq));
    const graceful = bearer ? { port: recorded.port, bearer } : undefined;
    if (!(await run.wait(shutdownStaleProcess(hq, pid, graceful)))) {
      throw new Error("The HQ is still running. It could not be restarted. Try again.");
    }
  }
  await clearStoppedHqRecords(hq, run);
}

async function readRecordedHq(dir: string): Promise<RecordedHq | null> {
  const state = await readDesktopState(dir);
  if (state) return state;
  const ports = await readPortsFile(dir);
  return ports && { ...ports, port: ports.managementPort };
}

async function ownerOf(hq: HqContext, recorded: RecordedHq): Promise<number> {
  const pid = await answeringHqPid(hq, recorded);
  if (!pid) throw new Error(`The recorded HQ does not answer at port ${recorded.port}`);
  return pid;
}
