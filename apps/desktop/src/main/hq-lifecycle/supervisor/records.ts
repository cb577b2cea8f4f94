import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import {
  clearDesktopState,
  type DesktopState,
  readDesktopState,
  writeDesktopState,
} from "../data-home/desktop-state.ts";
import { type PortsFile, readPortsFile } from "../process/running-files.ts";
import type { HqContext } from "./hq-context.ts";
import { HqNotReadyError, type Operation } from "./operation.ts";

/** The application's note of the HQ, and the HQ's own. */

/** An HQ that is known already needs no write, which a full disk would refuse. */
export const recordRunningHq = (hq: HqContext, run: Operation, ports: PortsFile): Promise<void> =>
  change(hq, async () => {
    // A stop that came while this waited for its turn has the last word.
    await run.wait(Promise.resolve());
    const { hqId, dir } = hq.folder;
    const { pid, startedAt, managementPort: port, channelPort } = ports;
    const state: DesktopState = { hqId, pid, startedAt, port, channelPort };
    if (isDeepStrictEqual(await readDesktopState(dir), state)) return;
    await writeDesktopState(dir, state);
  });

export const clearStoppedHqRecords = (hq: HqContext): Promise<void> =>
  change(hq, async () => {
    const { dir } = hq.folder;
    const records = [await readDesktopState(dir), await readPortsFile(dir)];
    // A newer start may have written them while the old HQ stopped.
    if (records.some((record) => record && hq.killer.isAlive(record.pid))) return;
    await clearDesktopState(dir);
    await rm(join(dir, "ports.json"), { force: true });
  });

async function change(hq: HqContext, write: () => Promise<void>): Promise<void> {
  try {
    await hq.changeRecords(write);
  } catch (error) {
    if (error instanceof HqNotReadyError) throw error;
    throw new HqNotReadyError("The HQ state could not be updated. Try again.", { cause: error });
  }
}
