import { afterEach, expect, test, vi } from "vitest";
import { localTimeZone } from "./time-zones.ts";
import {
  ago,
  localDate,
  localDateAndClock,
  localDay,
  relativeTime,
  wakeInWords,
  whenInWords,
} from "./times.ts";

const BERLIN = "Europe/Berlin";
const NEW_YORK = "America/New_York";
const NOW = Date.parse("2026-01-05T10:00Z");

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

test("dates follow this computer's clock, and what isn't one is none", () => {
  vi.stubEnv("TZ", NEW_YORK);
  vi.setSystemTime(NOW);
  const forms = [localDay, localDate, localDateAndClock];
  const written = (instant: unknown) => forms.map((form) => form(instant));
  expect(written("2026-03-02T03:05Z")).toEqual(["1 Mar", "1 Mar 2026", "1 Mar 2026 22:05"]);
  expect(["", "soon", null, undefined].flatMap(written)).toEqual(Array(12).fill(null));
});

test("a system whose zone has no name is read as UTC", () => {
  vi.stubEnv("TZ", "Etc/Unknown");
  expect(whenInWords("2026-01-05T12:30Z", NOW, localTimeZone())).toBe("12:30");
});

test.each([
  // Around midnight.
  ["2026-01-05T22:50Z", "2026-01-05T22:59Z", BERLIN, "23:59"],
  ["2026-01-05T22:50Z", "2026-01-05T23:00Z", BERLIN, "tomorrow 00:00"],
  ["2026-01-05T23:05Z", "2026-01-05T23:30Z", BERLIN, "00:30"],
  ["2026-01-05T23:05Z", "2026-01-05T22:55Z", BERLIN, "5 Jan 23:55"],
  ["2026-01-05T23:00Z", "2026-01-06T01:00Z", NEW_YORK, "20:00"],
  ["2026-01-05T23:00Z", "2026-01-06T01:00Z", "UTC", "tomorrow 01:00"],
  ["2026-12-31T22:00Z", "2027-01-01T07:00Z", BERLIN, "tomorrow 08:00"],
  // A day of 23 hours: 24 hours later it is the day after tomorrow.
  ["2026-03-28T22:30Z", "2026-03-29T06:00Z", BERLIN, "tomorrow 08:00"],
  ["2026-03-28T22:30Z", "2026-03-29T22:30Z", BERLIN, "Mon 00:30"],
  // A day of 25 hours: 24 hours later it is still today.
  ["2026-10-24T22:30Z", "2026-10-25T22:30Z", BERLIN, "23:30"],
  ["2026-10-30T12:00Z", "2026-11-05T13:00Z", NEW_YORK, "Thu 08:00"],
  ["2026-10-30T12:00Z", "2026-11-06T13:00Z", NEW_YORK, "6 Nov 08:00"],
  ["2026-01-05T10:00Z", "", BERLIN, ""],
  ["2026-01-05T10:00Z", "2027-01-04T07:00Z", BERLIN, "4 Jan 08:00"],
  ["2026-01-05T10:00Z", "2027-01-05T07:00Z", BERLIN, "5 Jan 2027 08:00"],
])("at %s, %s reads in %s as “%s”", (at, instant, zone, words) => {
  expect(whenInWords(instant, Date.parse(at), zone)).toBe(words);
});

test.each([
  [20, "due · 10:00"],
  [30, "in 1 min · 10:00"],
  [90 * 60, "in 2 h · 11:30"],
  [24 * 3600, "tomorrow 10:00"],
])("a wake-up in %i seconds reads “%s”", (seconds, words) => {
  expect(wakeInWords(new Date(NOW + seconds * 1000).toISOString(), NOW, "UTC")).toBe(words);
});

test.each([
  [-5_000, "0s ago"],
  [59_999, "59s ago"],
  [60_000, "1 min ago"],
  [3_599_999, "59 min ago"],
  [3_600_000, "1h ago"],
  [86_399_999, "23h ago"],
  [30 * 86_400_000, "30d ago"],
  [Number.NaN, "unknown"],
])("%d ms are %s", (since, text) => {
  const time = Number.isNaN(since) ? "soon" : new Date(NOW - since).toISOString();
  expect(relativeTime(time, NOW)).toBe(text);
});

test.each([
  [-60, "just now"],
  [45, "1 min ago"],
  [90 * 60, "2 h ago"],
  [23.5 * 3600, "1 d ago"],
])("%i seconds ago is “%s”", (seconds, words) => {
  expect(ago(new Date(0).toISOString(), seconds * 1000)).toBe(words);
});
