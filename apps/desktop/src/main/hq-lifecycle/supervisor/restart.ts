import { readDesktopState } from "../data-home/desktop-state.ts";
import { readPortsFile } from "../process/running-files.ts";
import { lockedHqHealth } from "./hq-client.ts";
import { type HqContext, type HqProcess, managementToken } from "./hq-context.ts";
import type { Operation } from "./operation.ts";
import { isAnswering, shutdownStaleProcess } from "./shut-down.ts";

/**
 * Ends the recorded HQ, so that a start brings up a new one. The records stay until then: by them an
 * HQ that doesn't come back is found gone.
 */
export async function stopForRestart(hq: HqContext, run: Operation): Promise<void> {
  const recorded = await run.wait(readRecordedHq(hq.folder.dir));
  if (!recorded) return;
  const { pid, port } = recorded;
  const answer = await lockedHqHealth(hq, run, async () => {
    if (!(await isAnswering(hq, recorded))) throw new Error(`Silence at port ${port}`);
  });
  // Its process id may be another program's by now.
  if (answer.type === "gone") return;
  if (answer.type === "silent") {
    throw new Error(`The HQ (pid ${pid}) does not answer. Quit orvanta, then try again.`);
  }
  const bearer = await run.wait(managementToken(hq));
  const graceful = bearer ? { port, bearer } : undefined;
  if (!(await run.wait(shutdownStaleProcess(hq, pid, graceful)))) {
    throw new Error("The HQ is still running. It could not be restarted. Try again.");
  }
}

async function readRecordedHq(dir: string): Promise<(HqProcess & { port: number }) | null> {
  const state = await readDesktopState(dir);
  if (state) return state;
  const ports = await readPortsFile(dir);
  return ports && { ...ports, port: ports.managementPort };
}
