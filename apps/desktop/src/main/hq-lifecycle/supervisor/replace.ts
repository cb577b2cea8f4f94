import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { isKeychainTimeout } from "../keychain/keychain-timeout.ts";
import { lockedHqHealth } from "./hq-client.ts";
import { type HqContext, noteKeychainWait } from "./hq-context.ts";
import { HqNotReadyError, HqOperationStoppedError, type Operation } from "./operation.ts";
import { answeringHqPid, shutdownStaleProcess } from "./shut-down.ts";
import { startHq } from "./start.ts";
import { readStartSecrets, type StartSecrets } from "./start-secrets.ts";
import { isAtWork } from "./turns-running.ts";

/** Replaces the adopted HQ by the shipped version; answers the client of the HQ that serves then. */
export async function replaceOlderHq(
  hq: HqContext,
  run: Operation,
  client: GatewayManagementClient,
): Promise<GatewayManagementClient> {
  // An update that nobody asked for would cut off their replies, and what they ask the user.
  if (await agentsAtWork(hq, run, client)) {
    noteFailedUpdate(hq, true);
    return client;
  }
  // All that the new HQ needs of the keychain is read while the older one still serves.
  const secrets = await readSecretsOrKeep(hq, run);
  if (!secrets) return client;
  const older = await lockedHqHealth(hq, run, () => answeringHqPid(hq));
  if (older.type === "silent") {
    keepOlderHq("The older HQ did not answer before the update.");
    noteFailedUpdate(hq, true);
    return client;
  }
  try {
    if (
      older.type === "answer" &&
      !(await run.wait(shutdownStaleProcess(hq, older.value, secrets.management)))
    ) {
      throw new HqNotReadyError("The older HQ is still running. Restart HQ to try again.");
    }
    return await startNewerHq(hq, run, secrets);
  } catch (error) {
    throw updateFailed(hq, error);
  }
}

/** Only a clear answer counts: an HQ that never gives one would stay for ever. */
async function agentsAtWork(
  hq: HqContext,
  run: Operation,
  client: GatewayManagementClient,
): Promise<boolean> {
  const asked = await lockedHqHealth(hq, run, client.runtimeStatus);
  return asked.type === "answer" && isAtWork(asked.value);
}

async function readSecretsOrKeep(hq: HqContext, run: Operation): Promise<StartSecrets | null> {
  try {
    return await readStartSecrets(hq, run);
  } catch (error) {
    if (error instanceof HqOperationStoppedError) throw error;
    keepOlderHq(errorMessage(error));
    if (isKeychainTimeout(error)) noteKeychainWait(hq);
    else noteFailedUpdate(hq, true);
    return null;
  }
}

async function startNewerHq(
  hq: HqContext,
  run: Operation,
  secrets: StartSecrets,
): Promise<GatewayManagementClient> {
  const previousVersion = hq.observed?.status.runningVersion ?? null;
  const client = await startHq(hq, run, { replacesOlder: false, secrets });
  const { observed } = hq;
  if (observed?.status.relation !== "same") {
    throw new HqNotReadyError("The restarted HQ did not report the expected software version.");
  }
  hq.failedUpdate = undefined;
  // Else another launch has started it.
  if (hq.child?.process.pid === observed.pid) {
    hq.observed = { ...observed, status: { ...observed.status, updated: true } };
    announceUpdate(hq, previousVersion, observed.status.runningVersion);
  }
  return client;
}

/**
 * Remembers the process that the failure left behind: starts refuse it until a restart. A keychain
 * that didn't answer is no fault of the HQ, and a stop is none at all.
 */
function updateFailed(hq: HqContext, error: unknown): HqNotReadyError {
  if (error instanceof HqOperationStoppedError) return error;
  if (isKeychainTimeout(error)) return new HqNotReadyError(errorMessage(error), { cause: error });
  noteFailedUpdate(hq, false);
  if (error instanceof HqNotReadyError) return error;
  return new HqNotReadyError("The HQ could not be updated. Restart HQ to try again.", {
    cause: error,
  });
}

function noteFailedUpdate(hq: HqContext, keepServing: boolean): void {
  hq.failedUpdate = hq.observed && { ...hq.observed, keepServing };
}

const keepOlderHq = (reason: string) =>
  console.warn(
    `[gateway-supervisor] HQ update not started, the older HQ keeps running: ${reason}`,
  );

function announceUpdate(
  hq: HqContext,
  previousVersion: string | null,
  version: string | null,
): void {
  const { hqId } = hq.folder;
  Promise.try(() => hq.events.onHqUpdated?.({ hqId, previousVersion, version })).catch(() =>
    console.warn("[gateway-supervisor] HQ updated, but its update notice could not be shown."),
  );
}
