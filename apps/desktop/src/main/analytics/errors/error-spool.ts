/** Errors of the main process wait on disk for the next launch, since this one may be ending. */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parseJson } from "../../../shared/records.ts";
import type { AnalyticsEvent, DesktopAnalytics } from "../desktop-analytics.ts";
import { asErrorReport } from "./error-report.ts";

const MAX_SPOOLED = 20;
const MAX_AGE_MS = 7 * 24 * 60 * 60_000;

export const errorSpoolPath = (userDataDir: string): string =>
  join(userDataDir, "analytics", "pending-errors.jsonl");

/** Synchronous, so that it completes while the process ends. */
export function spoolErrorReport(userDataDir: string, report: AnalyticsEvent): void {
  const path = errorSpoolPath(userDataDir);
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeLines(path, [...readLines(path), JSON.stringify(report)].slice(-MAX_SPOOLED));
}

/** Reports leave the spool only once they were dealt with, or a loop of crashes would lose them. */
export async function replayErrorSpool(
  userDataDir: string,
  deliver: DesktopAnalytics["deliver"],
): Promise<void> {
  const path = errorSpoolPath(userDataDir);
  const lines = readLines(path);
  const reports = lines
    .flatMap((line) => asErrorReport(parseJson(line)) ?? [])
    .filter(({ timestamp }) => Date.now() - Date.parse(timestamp) <= MAX_AGE_MS);
  if (reports.length > 0 && !(await deliver(reports))) return;

  const spooledSince = readLines(path).filter((line) => !lines.includes(line));
  if (spooledSince.length > 0) writeLines(path, spooledSince);
  else rmSync(path, { force: true });
}

function readLines(path: string): string[] {
  try {
    return readFileSync(path, "utf8").split("\n").filter(Boolean);
  } catch {
    return [];
  }
}

function writeLines(path: string, lines: readonly string[]): void {
  const temporary = `${path}.${process.pid}.tmp`;
  writeFileSync(temporary, `${lines.join("\n")}\n`, { mode: 0o600 });
  renameSync(temporary, path);
}
