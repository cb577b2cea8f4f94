import type { HqHealth, HqVersionStatus } from "../../../shared/hq.ts";
import { compareHqVersions, normalizeHqVersion } from "../process/hq-version.ts";
import { type HqContext, type HqProcess, isSameHq } from "./hq-context.ts";

/** Notes which version answered, once the HQ has proven to be this folder's. */
export function observeVersion(
  hq: HqContext,
  { version }: HqHealth,
  answering: HqProcess,
): HqVersionStatus {
  const relation = compareHqVersions(version, hq.bundledHqVersion);
  const status: HqVersionStatus = {
    hqId: hq.folder.hqId,
    runningVersion: normalizeHqVersion(version),
    bundledVersion: normalizeHqVersion(hq.bundledHqVersion),
    relation,
    updated: isSameHq(hq.observed, answering) && hq.observed?.status.updated === true,
  };
  const { pid, startedAt } = answering;
  hq.observed = { pid, startedAt, status };
  return status;
}
