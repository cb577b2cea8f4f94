import { ERROR_TYPE, type RendererErrorReport } from "../../shared/account.ts";
import { framesOf } from "../../shared/error-frames.ts";
import { api } from "./api.ts";

/** Reports what nobody caught in this window. */
export function installErrorReports(target: EventTarget): void {
  target.addEventListener("error", (event) => {
    const { error } = event as ErrorEvent;
    // A failed image and a script of another origin raise events without an error.
    if (error != null) submit("uncaught_exception", error);
  });
  target.addEventListener("unhandledrejection", (event) => {
    submit("unhandled_rejection", (event as PromiseRejectionEvent).reason);
  });
}

const reported = new WeakSet<object>();

/** Reports an error that a screen caught, once however often the screen draws it. */
export function reportCaughtError(error: unknown): void {
  if (typeof error === "object" && error !== null) {
    if (reported.has(error)) return;
    reported.add(error);
  }
  submit("uncaught_exception", error);
}

export function report(kind: RendererErrorReport["kind"], value: unknown): RendererErrorReport {
  const stack = value instanceof Error ? framesOf(value) : undefined;
  return { kind, error_type: errorType(value), ...(stack !== undefined && { stack }) };
}

function errorType(value: unknown): string {
  if (!(value instanceof Error)) return "NonError";
  return ERROR_TYPE.test(value.name) ? value.name : "Error";
}

const MAX_REASON = 160;

/** One line for the screen that says what went wrong. */
export function shortReason(error: unknown): string {
  const message = error instanceof Error ? error.message : "";
  const line = (message.split("\n", 1)[0] ?? "").trim();
  if (line === "") return "Unknown error.";
  return line.length > MAX_REASON ? `${line.slice(0, MAX_REASON - 1)}…` : line;
}

function submit(kind: RendererErrorReport["kind"], error: unknown): void {
  // A report that can't be sent must not become the next error.
  try {
    api.reportError(report(kind, error)).catch(() => {});
  } catch {}
}
