import { setTimeout as delay } from "node:timers/promises";
import { timeLeft } from "../../lib/timers.ts";
import type { HqExit, LaunchedHq } from "../process/hq-launch.ts";
import { isLockedElsewhere, readPortsFile } from "../process/running-files.ts";
import { askHealth, localClient } from "./hq-client.ts";
import type { HqContext } from "./hq-context.ts";
import type { Operation } from "./operation.ts";
import { traceOfTrouble } from "./troubles.ts";

const POLL_MS = 200;
const HQ_LOCK_EXIT_CODE = 3;

/** Another live HQ holds the folder's lock. */
export class HqFolderTakenError extends Error {
  readonly isElsewhere: boolean;

  constructor(dir: string, isElsewhere: boolean) {
    super(
      isElsewhere
        ? "Another computer uses this HQ. Quit orvanta there, then try again."
        : `Another HQ already runs in this folder (${dir}). Quit it, then try again.`,
    );
    this.isElsewhere = isElsewhere;
  }
}

/** Waits until the very process that was started answers. */
export async function waitForHq(
  hq: HqContext,
  run: Operation,
  launched: LaunchedHq,
  management: string,
) {
  const { dir } = hq.folder;
  const { pid } = launched.process;
  const isTimeLeft = timeLeft(hq.startTimeoutMs);
  while (isTimeLeft()) {
    await run.wait(delay(POLL_MS));
    if (launched.exit) throw await run.wait(exitFailure(launched.exit, dir));
    const { spawnError } = launched;
    if (spawnError) {
      throw new Error(`Failed to launch the HQ process: ${spawnError.message}`, {
        cause: spawnError,
      });
    }
    const ports = await run.wait(readPortsFile(dir));
    if (!ports || ports.pid !== pid) continue;
    const client = localClient(hq, ports.managementPort, management);
    const [asked] = await run.wait(Promise.allSettled([askHealth(client)]));
    if (asked.status === "fulfilled" && asked.value.startedAt === ports.startedAt) {
      return { ports, client, health: asked.value };
    }
  }
  launched.process.kill("SIGKILL");
  throw new Error(`HQ failed to start within ${Math.round(hq.startTimeoutMs / 1000)}s`);
}

async function exitFailure({ code, signal }: HqExit, dir: string): Promise<Error> {
  if (code === HQ_LOCK_EXIT_CODE) {
    return new HqFolderTakenError(dir, await isLockedElsewhere(dir));
  }
  const how = signal ? `by signal ${signal}` : `with code ${code}`;
  return new Error(`HQ process exited ${how} before it answered /health. See hq.log.`, {
    cause: await traceOfTrouble(dir),
  });
}
