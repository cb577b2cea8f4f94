/*
 * Pins down what an error report may contain, which errors are sent and how often, and the one
 * line that a screen shows. A fake bridge collects the reports in place of the main process.
 */
import { expect, it } from "vitest";
import type { RendererErrorReport } from "../../shared/account.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { installErrorReports, report, reportCaughtError, shortReason } from "./error-reports.ts";

it("reports a crash without a word of what its message says", () => {
  // The second line of the message looks like a stack frame, so picking lines by their "at" alone
  // would let the path through.
  const secret = "Cannot read 'my diary'\n    at /home/me/diary.txt:1:1";
  const { error_type, stack } = report("uncaught_exception", new TypeError(secret));
  expect(error_type).toBe("TypeError");
  expect(stack).toMatch(/^\s+at .*error-reports\.test\.ts/);
  expect(stack).not.toContain("diary");
});

// A space or a 65th character rules a name out, which leaves "Error"; a thrown text is "NonError".
it("names only what is a class name", () => {
  const named = (name: string) => Object.assign(new Error("x"), { name });
  expect(
    [named("Type Error"), named("x".repeat(65)), "text"].map(
      (value) => report("uncaught_exception", value).error_type,
    ),
  ).toEqual(["Error", "Error", "NonError"]);
});

it("sends what nobody caught, and an error that a screen caught once", async () => {
  const sent: RendererErrorReport[] = [];
  installFakeBridge({
    // Rejects on purpose: a failed report must not surface as another unhandled rejection.
    reportError: (sending) => {
      sent.push(sending);
      return Promise.reject(new Error("No main process"));
    },
  });
  const page = new EventTarget();
  installErrorReports(page);
  // Carries no error, so nothing is sent for it.
  page.dispatchEvent(new Event("error"));
  page.dispatchEvent(Object.assign(new Event("error"), { error: new Error("x") }));
  page.dispatchEvent(Object.assign(new Event("unhandledrejection"), { reason: "text" }));
  const caught = new Error("x");
  reportCaughtError(caught);
  reportCaughtError(caught);
  expect(sent.map(({ kind, error_type }) => `${kind} ${error_type}`)).toEqual([
    "uncaught_exception Error",
    "unhandled_rejection NonError",
    "uncaught_exception Error",
  ]);
});

// Only the first line counts, even when it is blank. Of 161 characters 159 are kept, which makes
// 160 with the ellipsis.
it.each([
  [new Error("\nx"), "Unknown error."],
  ["x", "Unknown error."],
  [new Error("One\ntwo"), "One"],
  [new Error("x".repeat(161)), `${"x".repeat(159)}…`],
])("%#: gives one line for the screen", (error, line) => {
  expect(shortReason(error)).toBe(line);
});
