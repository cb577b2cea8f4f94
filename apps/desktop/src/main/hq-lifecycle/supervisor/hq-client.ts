import { setTimeout as delay } from "node:timers/promises";
import type { HqHealth } from "../../../shared/hq.ts";
import { KnownFailure } from "../../../shared/known-failure.ts";
import { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { GatewayHttpError, HqUnreachableError } from "../../lib/failures.ts";
import { servingHq } from "../process/running-files.ts";
import { isProcessId } from "../process/signals.ts";
import type { HqContext } from "./hq-context.ts";
import { HqHangsError, type Operation } from "./operation.ts";

/** By address: an HQ listens there only, and another account may hold the port of a name's other one. */
export const localClient = (
  { folder }: HqContext,
  port: number,
  token: string,
): GatewayManagementClient =>
  new GatewayManagementClient(`http://127.0.0.1:${port}`, token, {
    async assertHqThere() {
      if ((await servingHq(folder.dir))?.managementPort !== port) throw new HqUnreachableError();
    },
  });

/** What answers at the port may be no HQ at all. */
export async function askHealth(client: GatewayManagementClient): Promise<HqHealth> {
  const { pid, ...health } = await client.health();
  if (!health.startedAt) throw new Error("The answer of /health is not an HQ's.");
  return isProcessId(pid) ? { ...health, pid } : health;
}

export type LockedHqAnswer<T> =
  | { readonly type: "answer"; readonly value: T }
  | { readonly type: "silent"; readonly error: unknown }
  | { readonly type: "gone"; readonly error: unknown };

const LOCKED_HQ_HEALTH_RETRY_MS = [250, 750, 1500];

/**
 * Asks an HQ that may be too busy to answer in time: while its lock is valid it is asked again, so
 * that a slow HQ is never taken for a dead one and doubled.
 */
export async function lockedHqHealth<T>(
  hq: HqContext,
  run: Operation,
  ask: () => Promise<T>,
): Promise<LockedHqAnswer<T>> {
  for (let attempt = 0; ; attempt += 1) {
    const [asked] = await run.wait(Promise.allSettled([ask()]));
    if (asked.status === "fulfilled") return { type: "answer", value: asked.value };
    const { reason: error } = asked;
    const { isAlive } = hq.killer;
    if (!(await run.wait(servingHq(hq.folder.dir, { isAlive })))) return { type: "gone", error };
    const pause = LOCKED_HQ_HEALTH_RETRY_MS[attempt];
    if (pause === undefined) return { type: "silent", error };
    await run.wait(delay(pause));
  }
}

/**
 * Fails unless the HQ takes the client's bearer. One that refuses for another reason runs: what it
 * can't do now is said where it is asked for.
 */
export async function proveBearer(
  hq: HqContext,
  run: Operation,
  client: GatewayManagementClient,
): Promise<void> {
  const asked = await lockedHqHealth(hq, run, () =>
    client.proveBearer().catch((error) => {
      if (!(error instanceof GatewayHttpError)) throw error;
      return error.status === 401 ? error : undefined;
    }),
  );
  if (asked.type !== "answer") throw new HqHangsError(asked.error);
  if (!asked.value) return;
  throw new KnownFailure(
    "Another orvanta HQ uses this folder with a different key. Quit it, then try again.",
    "hqHangs",
    { cause: asked.value },
  );
}
