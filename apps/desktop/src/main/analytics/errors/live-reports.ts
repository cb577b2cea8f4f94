import type { AnalyticsEvent, Track } from "../desktop-analytics.ts";

const MAX_LIVE_REPORTS = 20;
const REPEAT_MS = 60_000;

/** Queues reports of errors that the main process outlives; a loop of them floods nobody. */
export function createLiveReports(track: Track): (report: AnalyticsEvent | undefined) => void {
  const lastQueued = new Map<string, number>();
  let count = 0;
  return (report) => {
    if (!report || count >= MAX_LIVE_REPORTS) return;
    const key = JSON.stringify(report.properties);
    const last = lastQueued.get(key);
    if (last !== undefined && performance.now() - last < REPEAT_MS) return;
    lastQueued.set(key, performance.now());
    count += 1;
    track(report.event, report.properties, report.timestamp);
  };
}
