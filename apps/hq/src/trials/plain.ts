import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { Trials } from "./trial-file.ts";

const SLOWNESS_MS = 500;

/**
 * A plain HQ does no more than any HQ has to. It sends nothing that may be left out, is silent where
 * nothing happens, takes its time, and runs again or refuses what comes twice. People use other HQs
 * than this one.
 */
export const isPlain = (trials: Trials): boolean =>
  trials.current().plain ?? process.env.ORVANTA_HQ_PLAIN === "yes";

const UNTOLD = new Set([
  "pid",
  "build",
  "apiVersion",
  "capabilities",
  "relay",
  "backgroundAgents",
  "deliveryStatus",
  "routedBy",
  "originDetail",
  "retryOf",
  "deliveredAt",
  "oneShot",
]);

const UNTOLD_IF_EMPTY = new Set(["paths", "fallbackModels", "mcpServers", "tools"]);

/** Frames name these keys in any case. */
const TOLD_AS_NULL = new Set(["credentialSlot", "authMethod", "credentialRevision"]);

const isUntold = (key: string, value: unknown) =>
  UNTOLD.has(key) ||
  (key === "deliveryKind" && value === "normal") ||
  (value === null && !TOLD_AS_NULL.has(key)) ||
  (UNTOLD_IF_EMPTY.has(key) && Array.isArray(value) && value.length === 0);

/** An answer or a frame without what an HQ may keep to itself. */
export function asPromised(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(asPromised);
  if (!isRecord(value)) return value;
  const told = Object.entries(value).filter(([key, field]) => !isUntold(key, field));
  return Object.fromEntries(told.map(([key, field]) => [key, asPromised(field)]));
}

/** A request as one that it has never heard: by its id it knows none again. */
export function asNew(body: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> {
  return "requestId" in body ? { ...body, requestId: randomUUID() } : body;
}

export const takeTime = (): Promise<void> => delay(SLOWNESS_MS);
