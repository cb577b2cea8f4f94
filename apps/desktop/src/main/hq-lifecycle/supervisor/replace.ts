import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { isGatewayHttpError } from "../../hq-connection/management/management-errors.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { isAtWork } from "../chat-token/rotation-retry.ts";
import { readDesktopState } from "../data-home/desktop-state.ts";
import { isKeychainTimeout } from "../keychain/keychain-timeout.ts";
import type { PortOwnerAnswer } from "../process/port-probes.ts";
import { type PortsFile, readPortsFile } from "../process/running-files.ts";
import { answerOfLockedHq, askHealth, lockedHqHealth, proveBearer } from "./hq-client.ts";
import {
  type HqContext,
  type HqProcess,
  isSameHq,
  managementToken,
  noteKeychainWait,
} from "./hq-context.ts";
import { HqNotReadyError, HqOperationStoppedError, type Operation } from "./operation.ts";
import { shutdownStaleProcess } from "./shut-down.ts";
import { startHq } from "./start.ts";
import { readStartSecrets, type StartSecrets } from "./start-secrets.ts";
import { observeVersion } from "./version.ts";

/** The older HQ gave no clear answer before anything was done to it, so it may go on serving. */
class UpdateCheckUnanswered extends HqNotReadyError {}

/** Replaces an adopted HQ by the shipped version; answers the client of the HQ that serves then. */
export async function replaceOlderHq(
  hq: HqContext,
  run: Operation,
  older: PortsFile,
  client: GatewayManagementClient,
): Promise<GatewayManagementClient> {
  let previousVersion: string | null;
  try {
    previousVersion = await confirmOlderHq(hq, run, older, client);
  } catch (error) {
    if (!(error instanceof UpdateCheckUnanswered)) throw updateFailed(hq, older, error);
    keepOlderHq(error);
    noteFailedUpdate(hq, older, true);
    return client;
  }
  if (!previousVersion) return client;
  // An update that nobody asked for would cut off their replies, and what they ask the user.
  if (await agentsAtWork(hq, run, client)) {
    noteFailedUpdate(hq, older, true);
    return client;
  }

  // All that the new HQ needs of the keychain is read while the older one still serves.
  const secrets = await readSecretsOrKeep(hq, run, older);
  if (!secrets) return client;
  if ((await run.wait(updateTarget(hq, older))) !== "same") {
    throw new HqNotReadyError("The running HQ identity changed before the update.");
  }
  try {
    const newer = await swapHq(hq, run, older, secrets);
    hq.failedUpdate = undefined;
    if (newer.isOurs) announceUpdate(hq, previousVersion, newer.version);
    return newer.client;
  } catch (error) {
    throw updateFailed(hq, older, error);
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

/** Answers the version that will be replaced, or null when the HQ isn't older after all. */
async function confirmOlderHq(
  hq: HqContext,
  run: Operation,
  older: PortsFile,
  client: GatewayManagementClient,
): Promise<string | null> {
  const target = await run.wait(updateTarget(hq, older));
  if (target !== "same") {
    const Failure = target === "unknown" ? UpdateCheckUnanswered : HqNotReadyError;
    throw new Failure("The running HQ identity changed; the update target could not be verified.");
  }
  const [asked, bearer] = await run.wait(
    Promise.allSettled([askHealth(client), client.proveBearer()]),
  );
  if (bearer.status === "rejected" && isUnauthorized(bearer.reason)) throw bearer.reason;
  if (asked.status === "rejected" || bearer.status === "rejected") {
    throw new UpdateCheckUnanswered("The older HQ did not answer before the update.");
  }
  const health = asked.value;
  if (health.startedAt !== older.startedAt || (health.pid ?? older.pid) !== older.pid) {
    throw new HqNotReadyError("The running HQ identity changed before the update.");
  }
  const { relation, runningVersion } = observeVersion(hq, health, older);
  return relation === "older" ? runningVersion : null;
}

async function readSecretsOrKeep(
  hq: HqContext,
  run: Operation,
  older: PortsFile,
): Promise<StartSecrets | null> {
  try {
    return await readStartSecrets(hq, run, await run.wait(managementToken(hq)));
  } catch (error) {
    if (error instanceof HqOperationStoppedError) throw error;
    keepOlderHq(error);
    if (isKeychainTimeout(error)) noteKeychainWait(hq);
    else noteFailedUpdate(hq, older, true);
    return null;
  }
}

async function swapHq(hq: HqContext, run: Operation, older: PortsFile, secrets: StartSecrets) {
  const { pid, managementPort: port } = older;
  const graceful = secrets.management ? { port, bearer: secrets.management } : undefined;
  if (!(await run.wait(shutdownStaleProcess(hq, pid, graceful)))) {
    throw new HqNotReadyError("The older HQ is still running. Restart HQ to try again.");
  }
  const client = await startHq(hq, run, { replacesOlder: false, secrets });

  const state = await run.wait(readDesktopState(hq.folder.dir));
  const health = await answerOfLockedHq(hq, run, () => askHealth(client));
  await proveBearer(hq, run, client);
  const isNew =
    state !== null &&
    state.pid !== pid &&
    hq.killer.isAlive(state.pid) &&
    health.startedAt === state.startedAt &&
    (health.pid ?? state.pid) === state.pid;
  const isOurs = hq.child?.process.pid === state?.pid;
  const status = isNew ? observeVersion(hq, health, state, isOurs) : null;
  if (status?.relation !== "same" || !status.runningVersion) {
    throw new HqNotReadyError("The restarted HQ did not report the expected software version.");
  }
  return { client, isOurs, version: status.runningVersion };
}

/** Whether the process that would be ended is still the HQ that was adopted. */
async function updateTarget(hq: HqContext, older: PortsFile) {
  const ports = await readPortsFile(hq.folder.dir);
  return judgeUpdateTarget(older, ports, await hq.portOwner(older.managementPort));
}

export function judgeUpdateTarget(
  older: HqProcess,
  ports: HqProcess | null,
  owner: PortOwnerAnswer,
): "same" | "other" | "unknown" {
  if (ports && !isSameHq(ports, older)) return "other";
  if (owner.type !== "owner") return "unknown";
  if (owner.startedAt !== older.startedAt) return "other";
  if (owner.pid !== undefined && owner.pid !== older.pid) return "other";
  return ports && owner.pid === older.pid ? "same" : "unknown";
}

/**
 * Remembers the process that the failure left behind: starts refuse it until a restart. A keychain
 * that didn't answer is no fault of the HQ, and a stop is none at all.
 */
function updateFailed(hq: HqContext, older: HqProcess, error: unknown): HqNotReadyError {
  if (error instanceof HqOperationStoppedError) return error;
  if (isKeychainTimeout(error)) return new HqNotReadyError(errorMessage(error), { cause: error });
  noteFailedUpdate(hq, hq.observed ?? older, false);
  if (error instanceof HqNotReadyError) return error;
  return new HqNotReadyError("The HQ could not be updated. Restart HQ to try again.", {
    cause: error,
  });
}

function noteFailedUpdate(
  hq: HqContext,
  { pid, startedAt }: HqProcess,
  keepServing: boolean,
): void {
  const version = hq.observed?.status.bundledVersion ?? null;
  hq.failedUpdate = { pid, startedAt, version, keepServing };
}

const keepOlderHq = (error: unknown) =>
  console.warn(
    `[gateway-supervisor] HQ update not started, the older HQ keeps running: ${errorMessage(error)}`,
  );

const isUnauthorized = (error: unknown) => isGatewayHttpError(error) && error.status === 401;

function announceUpdate(hq: HqContext, previousVersion: string, version: string): void {
  const { hqId } = hq.folder;
  Promise.try(() => hq.events.onHqUpdated?.({ hqId, previousVersion, version })).catch(() =>
    console.warn("[gateway-supervisor] HQ updated, but its update notice could not be shown."),
  );
}
