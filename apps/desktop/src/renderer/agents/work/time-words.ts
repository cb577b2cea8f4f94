import { clockInWords } from "../../lib/clock.ts";

type Instant = string | number;

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

/**
 * "08:00", "tomorrow 08:00", "Wed 08:00", "5 Jan 08:00" or, a year away, "5 Jan 2028 08:00", by the
 * calendar of the zone.
 */
export function whenInWords(instant: string, now: number, zone: string): string {
  const time = clockInWords(instant, zone);
  if (!time) return "";
  const days = daysAhead(instant, now, zone);
  if (days === 0) return time;
  if (days === 1) return `tomorrow ${time}`;
  if (days > 1 && days < 7) return `${weekdayShort(instant, zone)} ${time}`;
  return `${dayMonth(instant, now, zone)} ${time}`;
}

/** "5 Jan" or, a year away, "5 Jan 2028" */
export function dayMonth(instant: string, now: number, timeZone: string): string {
  const isFar = Math.abs(daysAhead(instant, now, timeZone)) >= 365;
  return new Date(instant).toLocaleDateString("en-GB", {
    day: "numeric",
    month: "short",
    ...(isFar && { year: "numeric" }),
    timeZone,
  });
}

export function wakeInWords(instant: string, now: number, zone: string): string {
  const minutes = Math.round((Date.parse(instant) - now) / MINUTE_MS);
  const time = whenInWords(instant, now, zone);
  if (minutes <= 0) return `due · ${time}`;
  if (minutes < 60) return `in ${minutes} min · ${time}`;
  return minutes < 1440 ? `in ${Math.round(minutes / 60)} h · ${time}` : time;
}

const weekdayShort = (instant: Instant, timeZone: string): string =>
  new Date(instant).toLocaleDateString("en-GB", { weekday: "short", timeZone });

/** Dates are subtracted, not instants: a day may have 23 or 25 hours. */
const daysAhead = (instant: Instant, now: number, zone: string): number =>
  Math.round((Date.parse(dayKey(instant, zone)) - Date.parse(dayKey(now, zone))) / DAY_MS);

/** "2026-01-05" */
const dayKey = (instant: Instant, timeZone: string): string =>
  new Date(instant).toLocaleDateString("en-GB", { timeZone }).split("/").reverse().join("-");
