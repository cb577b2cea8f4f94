import { expect, test } from "vitest";
import { relativeTime } from "./relative-time.ts";

const now = Date.parse("2026-03-10T12:00:00Z");

test.each([
  [-5_000, "0s ago"],
  [59_999, "59s ago"],
  [60_000, "1 min ago"],
  [3_599_999, "59 min ago"],
  [3_600_000, "1h ago"],
  [86_399_999, "23h ago"],
  [30 * 86_400_000, "30d ago"],
])("%d ms are %s", (since, text) => {
  expect(relativeTime(new Date(now - since).toISOString(), now)).toBe(text);
});

test("no date has no age", () => {
  expect(relativeTime("soon")).toBe("unknown");
});
