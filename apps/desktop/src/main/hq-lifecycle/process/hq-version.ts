import compare from "semver/functions/compare.js";
import valid from "semver/functions/valid.js";
import type { HqVersionStatus } from "../../../shared/hq.ts";

/** The version without a leading "v" and build metadata; null for anything else. */
export function normalizeHqVersion(value: unknown): string | null {
  return typeof value === "string" ? valid(value) : null;
}

export function compareHqVersions(running: unknown, shipped: unknown): HqVersionStatus["relation"] {
  const [now, ours] = [normalizeHqVersion(running), normalizeHqVersion(shipped)];
  if (!now || !ours) return "unknown";
  const order = compare(now, ours);
  return order < 0 ? "older" : order > 0 ? "newer" : "same";
}
