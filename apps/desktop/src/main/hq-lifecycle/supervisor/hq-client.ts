import { setTimeout as delay } from "node:timers/promises";
import { isRecord } from "../../../shared/records.ts";
import { GatewayManagementClient, type HqHealth } from "../../hq-connection/management-client.ts";
import { hqStopped } from "../process/running-files.ts";
import { isProcessId } from "../process/signals.ts";
import type { HqContext } from "./hq-context.ts";
import type { Operation } from "./operation.ts";

export const localClient = (port: number, token: string): GatewayManagementClient =>
  new GatewayManagementClient(`http://localhost:${port}`, token);

/** What answers at the port may be no HQ at all. */
export async function askHealth(client: GatewayManagementClient): Promise<HqHealth> {
  const health: unknown = await client.health();
  if (!isRecord(health) || typeof health.startedAt !== "string") {
    throw new Error("The answer of /health is not an HQ's.");
  }
  const { pid, ...rest } = health as unknown as HqHealth;
  return isProcessId(pid) ? { ...rest, pid } : rest;
}

export type LockedHqAnswer<T> =
  | { readonly type: "answer"; readonly value: T }
  | { readonly type: "silent"; readonly error: unknown }
  | { readonly type: "gone" };

const RETRY_MS = [250, 750, 1500];

/**
 * Asks an HQ that may be too busy to answer in time: while its lock is valid it is asked again, so
 * that a slow HQ is never taken for a dead one and doubled.
 */
export async function askLockedHq<T>(
  hq: HqContext,
  run: Operation,
  ask: () => Promise<T>,
): Promise<LockedHqAnswer<T>> {
  for (let attempt = 0; ; attempt += 1) {
    const [asked] = await run.wait(Promise.allSettled([ask()]));
    if (asked.status === "fulfilled") return { type: "answer", value: asked.value };
    const { isAlive } = hq.killer;
    if (await run.wait(hqStopped(hq.folder.dir, { timeoutMs: 0, isAlive })))
      return { type: "gone" };
    const pause = RETRY_MS[attempt];
    if (pause === undefined) return { type: "silent", error: asked.reason };
    await run.wait(delay(pause));
  }
}
