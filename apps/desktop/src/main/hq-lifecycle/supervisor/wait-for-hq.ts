/*
 * Waits for a freshly launched HQ to answer its health request, and turns an early end into a
 * failure the user can read. Each round looks first at the process, then at the ports file, and
 * last asks over the management port named there. Success hands back ports, client and health
 * together; every other way out throws.
 */
import { setTimeout as delay } from "node:timers/promises";
import { KnownFailure } from "../../../shared/known-failure.ts";
import { errorCode } from "../../lib/files.ts";
import { timeLeft } from "../../lib/timers.ts";
import type { HqExit, LaunchedHq } from "../process/hq-launch.ts";
import { isLockedElsewhere, readPortsFile } from "../process/running-files.ts";
import { askHealth, localClient } from "./hq-client.ts";
import type { HqContext } from "./hq-context.ts";
import type { Operation } from "./operation.ts";
import { DAMAGED_PROGRAM, LITTLE_MEMORY, lastTrouble } from "./troubles.ts";

const POLL_MS = 200;
const HQ_LOCK_EXIT_CODE = 3;

/** Another live HQ holds the folder's lock. */
export class HqFolderTakenError extends KnownFailure {
  readonly isElsewhere: boolean;

  constructor(dir: string, isElsewhere: boolean) {
    super(
      isElsewhere
        ? "Another computer uses this HQ. Quit orvanta there, then try again."
        : `Another HQ already runs in this folder (${dir}). Quit it, then try again.`,
      isElsewhere ? undefined : "hqHangs",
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
  // The limit is checked only between rounds, so a round begun just before it still runs to its
  // end and may succeed.
  const isTimeLeft = timeLeft(hq.startTimeoutMs);
  while (isTimeLeft()) {
    await run.wait(delay(POLL_MS));
    if (launched.exit) throw await run.wait(exitFailure(launched.exit, dir));
    const { spawnError } = launched;
    if (spawnError) {
      const isFull = errorCode(spawnError) === "ENOMEM";
      throw new KnownFailure(isFull ? LITTLE_MEMORY : DAMAGED_PROGRAM, undefined, {
        cause: spawnError,
      });
    }
    const ports = await run.wait(readPortsFile(dir));
    // A ports file with another pid was not written by the process launched here, so its port is
    // not asked.
    if (!ports || ports.pid !== pid) continue;
    const client = localClient(hq, ports.managementPort, management);
    // A health request that fails is settled here and not thrown, so an HQ that isn't listening
    // yet is asked again next round.
    const [asked] = await run.wait(Promise.allSettled([askHealth(client)]));
    if (asked.status === "fulfilled" && asked.value.startedAt === ports.startedAt) {
      return { ports, client, health: asked.value };
    }
  }
  // An HQ that is too slow is ended before the failure is thrown, or it could come up after the
  // user was told it did not.
  launched.process.kill("SIGKILL");
  const seconds = Math.round(hq.startTimeoutMs / 1000);
  throw new KnownFailure(`The HQ did not answer within ${seconds} seconds.`);
}

async function exitFailure({ code, signal }: HqExit, dir: string): Promise<Error> {
  if (code === HQ_LOCK_EXIT_CODE) {
    return new HqFolderTakenError(dir, await isLockedElsewhere(dir));
  }
  const how = signal ? `by signal ${signal}` : `with code ${code}`;
  // What the log names comes first. Without it, SIGKILL is told as too little memory and any other
  // end by the general sentence, both without a kind.
  const { sentence, kind } = (await lastTrouble(dir)) ?? {
    sentence: signal === "SIGKILL" ? LITTLE_MEMORY : "The HQ stopped before it was ready.",
  };
  return new KnownFailure(sentence, kind, {
    cause: new Error(`HQ process exited ${how} before it answered /health. See hq.log.`),
  });
}
