/*
 * Follows an error from the throw to its delivery: first what the report builders keep or drop,
 * then the limits on live reports, then the spool on disk. The spool tests write real files to a
 * temporary folder and raise crashes on an emitter of their own, so the test process keeps its own
 * handlers. Ages and repeats run on a faked clock.
 */
import { EventEmitter } from "node:events";
import { appendFileSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { AnalyticsEvent } from "../desktop-analytics.ts";
import { desktopLocationRoots } from "../scrub/location-roots.ts";
import { setErrorSpoolAllowed, startMainCrashReports } from "./crash-reports.ts";
import {
  buildMainErrorReport,
  buildProcessGoneReport,
  buildRendererErrorReport,
} from "./error-report.ts";
import { errorSpoolPath, replayErrorSpool } from "./error-spool.ts";
import { createLiveReports } from "./live-reports.ts";

const roots = desktopLocationRoots({ appPath: "/opt/app", rendererOrigin: "orvanta://renderer" });
const DAY_MS = 24 * 60 * 60_000;

afterEach(() => void vi.useRealTimers());

describe("a report", () => {
  // Its name is free text and its stack is empty, so the report must fall back to the class name
  // and carry an empty list of frames.
  class DiskError extends Error {
    override name = "no disk for Jane";
    override stack = "";
  }

  test.each([
    [
      new DiskError("at /opt/app/apps/hq/a.js and /opt/app/b.js"),
      { error_type: "DiskError", message: "at apps/hq/a.js and <path>", frames: [] },
    ],
    ["ask a@b.com", { error_type: "NonError", message: "ask <email>" }],
    [{ message: "mine" }, { error_type: "NonError" }],
  ])("of the main process: %#", (thrown, said) => {
    expect(buildMainErrorReport(thrown, "unhandledRejection", roots)?.properties).toEqual({
      ...{ kind: "unhandled_rejection", surface: "desktop_main", os: "macos" },
      ...said,
    });
  });

  test("takes no line of the message for a frame", () => {
    // The second line of the message looks like a frame, and the engine repeats the message at the
    // top of the stack. The real frames must survive while this line doesn't.
    const error = new Error("bad\n    at Jane (/home/jane/node_modules/merger/plan.js:1:2)");
    const { frames } = buildMainErrorReport(error, "uncaughtException", roots)?.properties ?? {};
    expect(frames).not.toHaveLength(0);
    expect(JSON.stringify(frames)).not.toMatch(/Jane|merger/);
  });

  // Valid as it stands; the cases below spoil it in one place each.
  const page = { kind: "uncaught_exception", error_type: "Error" };
  test.each([
    { ...page, message: "mine" },
    { ...page, kind: "crash" },
    { ...page, error_type: "dear Jane" },
    { ...page, stack: 1 },
    null,
  ])("of a page is dropped when it is %j", (input) => {
    expect(buildRendererErrorReport(input, roots)).toBeUndefined();
  });

  test("of a lost process names the reason, unless that is a clean exit", () => {
    expect(buildProcessGoneReport("renderer_gone", "clean-exit")).toBeUndefined();
    expect(buildProcessGoneReport("renderer_gone", "launch-failed")?.properties).toMatchObject({
      error_type: "launch_failed",
    });
  });
});

test("live reports repeat once a minute, and end after twenty", () => {
  vi.useFakeTimers();
  const track = vi.fn();
  const queue = createLiveReports(track);
  const lose = (reason: string) => queue(buildProcessGoneReport("child_process_gone", reason));
  // The losses come at 0, 59,999 and 60,000 ms. The second falls within the minute and is dropped,
  // so two are tracked.
  for (const wait of [0, 59_999, 1]) {
    vi.advanceTimersByTime(wait);
    lose("oom");
  }
  expect(track).toHaveBeenCalledTimes(2);
  // Each reason is new, so none is held back as a repeat. Eighteen pass before the total reaches
  // twenty.
  for (let count = 0; count < 30; count++) lose(`reason${count}`);
  expect(track).toHaveBeenCalledTimes(20);
});

describe("the spool", () => {
  function setUp() {
    const folder = mkdtempSync(join(tmpdir(), "spool-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const target = new EventEmitter();
    startMainCrashReports(folder, roots, target);
    return {
      path: errorSpoolPath(folder),
      crash: (text: string) => target.emit("uncaughtExceptionMonitor", text, "uncaughtException"),
      /** The messages that were offered. */
      async replay(send: () => boolean) {
        let offered: readonly AnalyticsEvent[] = [];
        // Stands in for `deliver`: it notes what was offered, and the answer of `send` decides
        // whether the spool lets go of it.
        await replayErrorSpool(folder, async (reports) => {
          offered = reports;
          return send();
        });
        return offered.map(({ properties }) => properties?.message);
      },
    };
  }

  test("holds the last twenty for the user's eyes only, and none after a refusal", () => {
    const { crash, path } = setUp();
    setErrorSpoolAllowed(false);
    crash("refused");
    // The switch belongs to the module and not to the folder, so it would stay off for the tests
    // that follow.
    setErrorSpoolAllowed(true);
    expect(existsSync(path)).toBe(false);

    // Counting from 0 to 20 makes 21 crashes, so "crash 0" falls out and "crash 1" is the oldest
    // left.
    for (let count = 0; count <= 20; count++) crash(`crash ${count}`);
    const lines = readFileSync(path, "utf8").trimEnd().split("\n");
    expect([lines.length, JSON.parse(lines[0] ?? "").properties.message]).toEqual([20, "crash 1"]);
    // The mask keeps the permission bits. Windows has no such modes, so the check is skipped
    // there.
    if (process.platform !== "win32") expect(statSync(path).mode & 0o777).toBe(0o600);
  });

  test("loses a report only once it was sent, or is old or damaged", async () => {
    vi.useFakeTimers();
    const { crash, path, replay } = setUp();
    crash("too old");
    vi.advanceTimersByTime(1);
    crash("a week old");
    // One line is broken JSON, the other a sound event of another kind. Neither may be offered,
    // nor stop the reports beside it.
    appendFileSync(path, '{"event":\n{"event":"signed_in","timestamp":"2099-01-01T00:00:00Z"}\n');
    // "a week old" is now exactly seven days old and still counts; "too old" is one millisecond
    // past the limit.
    vi.advanceTimersByTime(7 * DAY_MS);

    expect(await replay(() => false)).toEqual(["a week old"]);
    // `emit` answers true as it has a listener, so this delivery succeeds while a new crash is
    // written. The replay must remove just the lines it had read.
    expect(await replay(() => crash("during the send"))).toEqual(["a week old"]);
    expect(await replay(() => true)).toEqual(["during the send"]);
    expect(existsSync(path)).toBe(false);
  });
});
