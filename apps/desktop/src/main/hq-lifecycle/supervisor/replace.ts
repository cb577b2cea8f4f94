import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { failureSentence } from "../../hq-connection/management/told-failure.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { isKeychainTimeout } from "../../lib/failures.ts";
import { lockedHqHealth } from "./hq-client.ts";
import { type HqContext, noteKeychainWait } from "./hq-context.ts";
import { HqNotReadyError, HqOperationStoppedError, type Operation } from "./operation.ts";
import { answeringHqPid, shutdownStaleProcess } from "./shut-down.ts";
import { startHq } from "./start.ts";
import { readStartSecrets, type StartSecrets } from "./start-secrets.ts";
import { isAtWork } from "./turns-running.ts";

interface UpdatePlan {
  /** None where the older HQ has ended meanwhile. */
  readonly olderPid: number | null;
  readonly secrets: StartSecrets;
}

/** Replaces the adopted HQ by the shipped version; answers the client of the HQ that serves then. */
export async function replaceOlderHq(
  hq: HqContext,
  run: Operation,
  client: GatewayManagementClient,
): Promise<GatewayManagementClient> {
  let plan: UpdatePlan;
  try {
    plan = await planUpdate(hq, run, client);
  } catch (error) {
    if (error instanceof HqNotReadyError) throw error;
    const reason = errorMessage(error);
    console.warn(
      `[gateway-supervisor] HQ update not started, the older HQ keeps running: ${reason}`,
    );
    if (isKeychainTimeout(error)) noteKeychainWait(hq);
    else noteFailedUpdate(hq, true);
    return client;
  }
  try {
    return await swapHq(hq, run, plan);
  } catch (error) {
    throw updateFailed(hq, error);
  }
}

/**
 * All that can be found out while the older HQ still serves; fails when it must go on. Another one in
 * its place may be the newer one already, which the next start finds out.
 */
async function planUpdate(
  hq: HqContext,
  run: Operation,
  client: GatewayManagementClient,
): Promise<UpdatePlan> {
  const status = await lockedHqHealth(hq, run, client.runtimeStatus);
  // An update that nobody asked for would cut off their replies, and what they ask the user. Only a
  // clear answer counts: an HQ that never gives one would stay for ever.
  if (status.type === "answer" && isAtWork(status.value)) throw new Error("Agents are at work.");
  const secrets = await readStartSecrets(hq, run);
  const older = await lockedHqHealth(hq, run, () => answeringHqPid(hq));
  if (older.type === "silent") throw new Error("The older HQ did not answer before the update.");
  if (older.type === "answer" && older.value !== hq.observed?.pid) {
    throw new HqNotReadyError("The running HQ identity changed before the update.");
  }
  return { olderPid: older.type === "answer" ? older.value : null, secrets };
}

async function swapHq(
  hq: HqContext,
  run: Operation,
  { olderPid, secrets }: UpdatePlan,
): Promise<GatewayManagementClient> {
  if (olderPid && !(await run.wait(shutdownStaleProcess(hq, olderPid, secrets.management)))) {
    throw new HqNotReadyError("The older HQ is still running. Restart HQ to try again.");
  }
  const client = await startHq(hq, run, { replacesOlder: false, secrets });
  const { observed } = hq;
  if (observed?.status.relation !== "same") {
    throw new HqNotReadyError("The restarted HQ did not report the expected software version.");
  }
  hq.failedUpdate = undefined;
  // The new HQ may have been started by another launch, which announces the update itself.
  if (hq.child?.process.pid === observed.pid) {
    hq.observed = { ...observed, status: { ...observed.status, updated: true } };
    hq.onHqUpdated?.();
  }
  return client;
}

/**
 * Remembers the process that the failure left behind: starts refuse it until a restart. A keychain
 * that didn't answer is no fault of the HQ, and a stop is none at all.
 */
function updateFailed(hq: HqContext, error: unknown): HqNotReadyError {
  if (error instanceof HqOperationStoppedError) return error;
  if (isKeychainTimeout(error))
    return new HqNotReadyError(failureSentence(error), { cause: error });
  noteFailedUpdate(hq, false);
  if (error instanceof HqNotReadyError) return error;
  return new HqNotReadyError("The HQ could not be updated. Restart HQ to try again.", {
    cause: error,
  });
}

function noteFailedUpdate(hq: HqContext, keepServing: boolean): void {
  hq.failedUpdate = hq.observed && { ...hq.observed, keepServing };
}
