import { expect, test } from "vitest";
import { formatCountdown, formatDuration, formatElapsed } from "./durations.ts";

test.each([
  [-5, "0s", "0 s", "0:00"],
  [59_999, "59s", "59 s", "1:00"],
  [61_000, "1m 01s", "1 m", "1:01"],
  [3_599_000, "59m 59s", "59 m", "59:59"],
  [3_600_000, "1h 00m", "1 h", "60:00"],
  [3_660_000, "1h 01m", "1 h 1 m", "61:00"],
])("%d ms are “%s”, “%s” and “%s”", (ms, ...words) => {
  expect([formatElapsed, formatDuration, formatCountdown].map((form) => form(ms))).toEqual(words);
});

test("a step without a known beginning has taken no time", () => {
  expect(formatElapsed(Number.NaN)).toBe("0s");
});
