import type { HqHealth, HqVersionStatus } from "../../../shared/hq.ts";
import { compareHqVersions, normalizeHqVersion } from "../process/hq-version.ts";
import type { HqContext, HqProcess } from "./hq-context.ts";

/** Notes which version answered, once the HQ has proven to be this folder's. */
export function observeVersion(
  hq: HqContext,
  { version }: HqHealth,
  { pid, startedAt }: HqProcess,
  isReplacement = false,
): HqVersionStatus {
  const relation = compareHqVersions(version, hq.bundledHqVersion);
  const before = hq.observed;
  const wasUpdated = before?.pid === pid && before.startedAt === startedAt && before.status.updated;
  const status: HqVersionStatus = {
    hqId: hq.folder.hqId,
    runningVersion: normalizeHqVersion(version),
    bundledVersion: normalizeHqVersion(hq.bundledHqVersion),
    relation,
    updated: relation === "same" && (isReplacement || wasUpdated),
  };
  hq.observed = { pid, startedAt, status };
  return status;
}
