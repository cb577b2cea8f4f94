import { setTimeout as delay } from "node:timers/promises";
import { KnownFailure } from "../../../shared/known-failure.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { inBackground } from "../../lib/in-background.ts";
import { timeLeft } from "../../lib/timers.ts";
import { holdsHq } from "../data-home/hq-folders.ts";
import { isPortFree } from "../process/fixed-ports.ts";
import { type LaunchedHq, launchHq } from "../process/hq-launch.ts";
import { readHqInstanceId, readOrCreateHqInstanceId } from "../process/instance-id.ts";
import { listProcessCommandLines } from "../process/process-listing.ts";
import { servingHq } from "../process/running-files.ts";
import { finishChatTokenRotation } from "./chat-token.ts";
import { askHealth, localClient, lockedHqHealth, proveBearer } from "./hq-client.ts";
import { type HqContext, isSameHq, managementToken } from "./hq-context.ts";
import { HqHangsError, HqNotReadyError, HqUpdateFailedError, type Operation } from "./operation.ts";
import { recordRunningHq } from "./records.ts";
import { replaceOlderHq } from "./replace.ts";
import {
  readStartSecrets,
  type StartBearers,
  type StartSecrets,
  settleBearers,
} from "./start-secrets.ts";
import { endUnrecordedHqs } from "./stop.ts";
import { portTaken } from "./troubles.ts";
import { observeVersion } from "./version.ts";
import { HqFolderTakenError, waitForHq } from "./wait-for-hq.ts";

/** Adopts the HQ that runs in the folder, else starts the shipped one. */
export async function startHq(
  hq: HqContext,
  run: Operation,
  options: {
    readonly replacesOlder: boolean;
    /** Read beforehand, so that nothing here waits for the keychain. */
    readonly secrets?: StartSecrets;
  },
): Promise<GatewayManagementClient> {
  hq.instanceId = (await run.wait(readHqInstanceId(hq.folder.dir))) ?? hq.instanceId;
  const management = options.secrets?.management ?? (await run.wait(managementToken(hq)));
  const adopted = management && (await adoptHq(hq, run, management, options.replacesOlder));
  if (adopted) return adopted;

  await assertFolderThere(hq, run);
  await assertFixedPortsFree(hq, run);
  const secrets = options.secrets ?? (await readStartSecrets(hq, run));
  const bearers = await settleBearers(hq, run, secrets);
  const instanceId = await run.wait(readOrCreateHqInstanceId(hq.folder.dir));
  hq.instanceId = instanceId;
  const earlier = listProcessCommandLines();
  const launched = launch(hq, bearers, instanceId, secrets);
  try {
    const client = await serve(hq, run, launched, bearers);
    // The new HQ holds the folder. Any other still works on files that a backup has replaced, and
    // would do all that is due a second time.
    const ending = earlier.then((listing) =>
      endUnrecordedHqs(hq, listing, bearers.management, launched.process.pid),
    );
    inBackground(ending, "[hq] an earlier HQ may go on:");
    return client;
  } catch (error) {
    if (!(error instanceof HqFolderTakenError)) throw error;
    const other =
      !error.isElsewhere &&
      (await awaitOtherHq(hq, run, bearers.management, options.replacesOlder));
    if (other) return other;
    // The other's files may have been replaced, but its command line names this folder and HQ.
    const listing = await run.wait(listProcessCommandLines());
    const others = await run.wait(endUnrecordedHqs(hq, listing, bearers.management));
    if (others !== "ended") throw error;
    return startHq(hq, run, options);
  }
}

/** An earlier launch may have been quit while its HQ started, which goes on by itself. */
async function awaitOtherHq(
  hq: HqContext,
  run: Operation,
  management: string,
  replacesOlder: boolean,
): Promise<GatewayManagementClient | null> {
  const isTimeLeft = timeLeft(hq.startTimeoutMs);
  while (isTimeLeft()) {
    const adopted = await adoptHq(hq, run, management, replacesOlder);
    if (adopted) return adopted;
    await run.wait(delay(200));
  }
  return null;
}

async function adoptHq(
  hq: HqContext,
  run: Operation,
  management: string,
  replacesOlder: boolean,
): Promise<GatewayManagementClient | null> {
  const { dir } = hq.folder;
  const ports = await run.wait(servingHq(dir));
  if (!ports) return null;
  const client = localClient(hq, ports.managementPort, management);
  const health = await lockedHqHealth(hq, run, () => askHealth(client));
  if (health.type === "silent") throw new HqHangsError(health.error);
  if (health.type === "gone" || health.value.startedAt !== ports.startedAt) return null;

  await proveBearer(hq, run, client);
  await run.wait(recordRunningHq(hq, run, ports));
  const { relation } = await observeVersion(hq, health.value, ports);
  if (!replacesOlder || relation !== "older") return client;
  if (!isSameHq(hq.failedUpdate, ports)) return replaceOlderHq(hq, run, client);
  if (hq.failedUpdate?.keepServing) return client;
  throw new HqUpdateFailedError();
}

/** When the folder was moved, its HQ may still run there, and would lose its key to a new one. */
async function assertFolderThere({ folder: { dir } }: HqContext, run: Operation): Promise<void> {
  if (await run.wait(holdsHq(dir))) return;
  const sentence = `The HQ's folder is gone. Put it back at ${dir}, then try again.`;
  throw new KnownFailure(sentence, "hqFolderGone");
}

async function assertFixedPortsFree({ ports }: HqContext, run: Operation): Promise<void> {
  for (const port of [ports.channel, ports.management]) {
    if (!port || (await run.wait(isPortFree(port)))) continue;
    throw new KnownFailure(portTaken(port));
  }
}

function launch(
  hq: HqContext,
  bearers: StartBearers,
  instanceId: string,
  { issued }: StartSecrets,
): LaunchedHq {
  const { projectRoot, ports, controlPlaneUrl } = hq;
  const { dir } = hq.folder;
  const launched = launchHq(
    { projectRoot, dir, ports, instanceId, bearers, issued, controlPlaneUrl },
    hq.spawn,
  );
  hq.child = launched;
  launched.process.once("exit", () => {
    if (hq.child === launched) hq.child = undefined;
  });
  return launched;
}

async function serve(
  hq: HqContext,
  run: Operation,
  launched: LaunchedHq,
  { management, isChatRotation }: StartBearers,
): Promise<GatewayManagementClient> {
  const { ports, client, health } = await waitForHq(hq, run, launched, management);
  if (health.pid !== undefined && health.pid !== ports.pid) {
    throw new HqNotReadyError("The restarted HQ identity could not be verified.");
  }
  await proveBearer(hq, run, client);
  await run.wait(recordRunningHq(hq, run, ports));
  hq.bundledHqBuild = Promise.resolve(health.build ?? null);
  await observeVersion(hq, health, ports);
  reportExit(hq, launched);
  if (isChatRotation) await run.wait(finishChatTokenRotation(hq));
  return client;
}

/** From now on the HQ serves, so its end is a crash unless it was asked for here. */
function reportExit(hq: HqContext, { process: child, exit }: LaunchedHq): void {
  const { pid } = child;
  if (!pid) return;
  const report = (code: number | null, signal: NodeJS.Signals | null) => {
    if (!hq.signalledHere.has(child)) hq.onHqExited?.({ pid, code, signal });
  };
  if (exit) report(exit.code, exit.signal);
  else child.once("exit", report);
}
