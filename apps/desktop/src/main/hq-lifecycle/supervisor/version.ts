import compare from "semver/functions/compare.js";
import valid from "semver/functions/valid.js";
import type { HqHealth, HqVersionStatus } from "../../../shared/hq.ts";
import { type HqContext, type HqProcess, isSameHq } from "./hq-context.ts";

/** Notes which version answered, once the HQ has proven to be this folder's. */
export async function observeVersion(
  hq: HqContext,
  health: HqHealth,
  answering: HqProcess,
): Promise<HqVersionStatus> {
  const status: HqVersionStatus = {
    hqId: hq.folder.hqId,
    runningVersion: normalizeHqVersion(health.version),
    bundledVersion: normalizeHqVersion(hq.bundledHqVersion),
    relation: relationToShipped(hq, health, await hq.bundledHqBuild),
    updated: isSameHq(hq.observed, answering) && hq.observed?.status.updated === true,
  };
  const { pid, startedAt } = answering;
  hq.observed = { pid, startedAt, status };
  return status;
}

/** Developers seldom raise the HQ's version: of two builds with the same one, the shipped is newer. */
function relationToShipped(
  { bundledHqVersion }: HqContext,
  { version, build }: HqHealth,
  bundledHqBuild: string | null,
): HqVersionStatus["relation"] {
  const relation = compareHqVersions(version, bundledHqVersion);
  const isOtherBuild = build && bundledHqBuild && build !== bundledHqBuild;
  return relation === "same" && isOtherBuild ? "older" : relation;
}

/** The version without a leading "v" and build metadata; null for anything else. */
function normalizeHqVersion(value: unknown): string | null {
  return typeof value === "string" ? valid(value) : null;
}

export function compareHqVersions(running: unknown, shipped: unknown): HqVersionStatus["relation"] {
  const [now, ours] = [normalizeHqVersion(running), normalizeHqVersion(shipped)];
  if (!now || !ours) return "unknown";
  const order = compare(now, ours);
  return order < 0 ? "older" : order > 0 ? "newer" : "same";
}
