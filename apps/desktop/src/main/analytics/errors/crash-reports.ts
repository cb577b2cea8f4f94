import type { EventEmitter } from "node:events";
import type { LocationRoots } from "../scrub/location-roots.ts";
import { buildMainErrorReport } from "./error-report.ts";
import { spoolErrorReport } from "./error-spool.ts";

let spoolAllowed = true;

/** While usage data is switched off, a crash writes nothing to the user's disk. */
export function setErrorSpoolAllowed(allowed: boolean): void {
  spoolAllowed = allowed;
}

/** Spools what nobody caught in the main process. An exception still takes its course. */
export function startMainCrashReports(
  userDataDir: string,
  roots: LocationRoots,
  target: Pick<EventEmitter, "on"> = process,
): void {
  const spool = (error: unknown, origin: NodeJS.UncaughtExceptionOrigin) => {
    if (!spoolAllowed) return;
    try {
      const report = buildMainErrorReport(error, origin, roots);
      if (report) spoolErrorReport(userDataDir, report);
    } catch {
      // A report that can't be written must not hide the error that it is about.
    }
  };
  target.on("uncaughtExceptionMonitor", spool);
  target.on("unhandledRejection", (reason: unknown) => {
    console.error("[km] unhandled promise rejection:", reason);
    spool(reason, "unhandledRejection");
  });
}
