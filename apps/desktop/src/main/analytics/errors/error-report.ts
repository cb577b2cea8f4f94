/*
 * Turns a thrown value, a page's report or a lost process into one `app_error` event. Paths are
 * mapped and messages scrubbed first; then `checked` adds the system and the time, and passes the
 * result through `asErrorReport`. That gate also serves lines read back from the spool, so a
 * report that doesn't fit the catalog becomes `undefined` on either way.
 */
import { ERROR_TYPE, type RendererErrorReport } from "../../../shared/account.ts";
import { framesOf } from "../../../shared/error-frames.ts";
import { exactly, ifGiven, oneOf, type Reader, readAs, text } from "../../../shared/reader.ts";
import type { AnalyticsEvent } from "../desktop-analytics.ts";
import { type LocationRoots, toRepoLayout } from "../scrub/location-roots.ts";
import { scrubMessage } from "../scrub/scrub-message.ts";
import { framesFromStack } from "../scrub/stack-frames.ts";
import { validateEvent } from "../validate-event.ts";

/**
 * In characters. The stack comes from the page, so it is cut before the work of mapping and
 * parsing it.
 */
const MAX_RENDERER_STACK = 16_384;

/** A page's errors may quote what users and agents wrote, so its reports have no message. */
const rendererReport: Reader<RendererErrorReport> = exactly({
  kind: oneOf(["uncaught_exception", "unhandled_rejection"]),
  error_type: text,
  stack: ifGiven(text),
});

export function buildMainErrorReport(
  error: unknown,
  origin: NodeJS.UncaughtExceptionOrigin,
  roots: LocationRoots,
): AnalyticsEvent | undefined {
  const { type, message, stack } = describe(error);
  // The mapping runs before the scrub, so that "/opt/app/apps/hq/a.js" can stay readable as
  // "apps/hq/a.js".
  const scrubbed = scrubMessage(toRepoLayout(message, roots));
  return checked({
    kind: origin === "unhandledRejection" ? "unhandled_rejection" : "uncaught_exception",
    surface: "desktop_main",
    error_type: type,
    ...(scrubbed && { message: scrubbed }),
    ...(stack !== undefined && { frames: framesFromStack(toRepoLayout(stack, roots)) }),
  });
}

export function buildRendererErrorReport(
  input: unknown,
  roots: LocationRoots,
): AnalyticsEvent | undefined {
  const report = readAs("error report", input, rendererReport);
  if (!report) return undefined;
  const { kind, error_type, stack = "" } = report;
  const frames = framesFromStack(toRepoLayout(stack.slice(0, MAX_RENDERER_STACK), roots));
  return checked({
    kind,
    surface: "desktop_renderer",
    error_type,
    ...(frames.length > 0 && { frames }),
  });
}

export function buildProcessGoneReport(
  kind: "renderer_gone" | "child_process_gone",
  reason: string,
): AnalyticsEvent | undefined {
  if (reason === "clean-exit") return undefined;
  // A reason such as "launch-failed" becomes "launch_failed", in the style of the other values.
  return checked({ kind, surface: "desktop_main", error_type: reason.replaceAll("-", "_") });
}

/** A well-formed report, as it may leave this computer, or nothing. */
export function asErrorReport(raw: unknown): AnalyticsEvent | undefined {
  const validation = validateEvent(raw);
  if (!validation.ok) return undefined;
  const { event, properties, timestamp } = validation.event;
  // Other valid events are turned away too, so a "signed_in" line in the spool isn't replayed.
  return event === "app_error" && timestamp ? { event, properties, timestamp } : undefined;
}

const checked = (properties: Record<string, unknown>) =>
  asErrorReport({
    event: "app_error",
    // The catalog knows no other system for a desktop.
    properties: { ...properties, os: "macos" },
    timestamp: new Date().toISOString(),
  });

function describe(thrown: unknown): { type: string; message: string; stack?: string } {
  if (thrown instanceof Error) {
    // `name` can be overwritten with free text: "no disk for Jane" fails the pattern, and the
    // class name "DiskError" is used instead.
    const type = typeName(thrown.name) ?? typeName(thrown.constructor.name) ?? "Error";
    return { type, message: String(thrown.message), stack: framesOf(thrown) };
  }
  // Other values, such as objects, give an empty message, which the caller leaves out; their
  // content isn't quoted.
  const isPlain = ["string", "number", "boolean", "bigint"].includes(typeof thrown);
  return { type: "NonError", message: isPlain ? String(thrown) : "" };
}

const typeName = (value: unknown) =>
  typeof value === "string" && ERROR_TYPE.test(value) ? value : undefined;
