import { localInputValue } from "./time-zones.ts";

/**
 * How every screen writes a time, whatever the system's language: "14:05", "5 Jan 2026" and
 * "5 Jan 2026 14:05". How long something takes is written by `durations.ts`.
 */
const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** The clock time of an instant in a zone, as "08:05"; empty for what isn't an instant. */
export const clockInWords = (instant: string, timeZone: string): string =>
  localInputValue(timeZone, Date.parse(instant)).slice(11);

/**
 * The same on this computer's clock, or null for what isn't an instant. It builds no formatter:
 * selectors call it for every agent at every change, and that would freeze a long list.
 */
export const localClock = (instant: unknown): string | null =>
  dateOf(instant)?.toTimeString().slice(0, 5) ?? null;

/** "5 Jan" or, a year away, "5 Jan 2024" */
export const localDay = (instant: unknown): string | null => {
  const date = dateOf(instant);
  const isFar = date && Math.abs(Date.now() - date.getTime()) >= 365 * DAY;
  return date && inCalendar(date, isFar ? WHOLE_DATE : DAY_AND_MONTH);
};

/** "5 Jan 2026" */
export const localDate = (instant: unknown): string | null => {
  const date = dateOf(instant);
  return date && inCalendar(date, WHOLE_DATE);
};

/** "5 Jan 2026 14:05" */
export const localDateAndClock = (instant: unknown): string | null =>
  dateOf(instant) && `${localDate(instant)} ${localClock(instant)}`;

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
  const isThisWeek = days > 1 && days < 7;
  const day = isThisWeek
    ? inCalendar(instant, { weekday: "short", timeZone: zone })
    : dayMonth(instant, now, zone);
  return `${day} ${time}`;
}

/** "5 Jan" or, a year away, "5 Jan 2028" */
export function dayMonth(instant: string, now: number, timeZone: string): string {
  const isFar = Math.abs(daysAhead(instant, now, timeZone)) >= 365;
  return inCalendar(instant, { ...(isFar ? WHOLE_DATE : DAY_AND_MONTH), timeZone });
}

export function wakeInWords(instant: string, now: number, zone: string): string {
  const minutes = Math.round((Date.parse(instant) - now) / MINUTE);
  const time = whenInWords(instant, now, zone);
  if (minutes <= 0) return `due · ${time}`;
  if (minutes < 60) return `in ${minutes} min · ${time}`;
  return minutes < 1440 ? `in ${Math.round(minutes / 60)} h · ${time}` : time;
}

/** How long ago something was, in the largest unit that it fills. */
export function relativeTime(time: string, now: number): string {
  const since = Math.max(0, now - Date.parse(time));
  if (Number.isNaN(since)) return "unknown";
  if (since < MINUTE) return `${Math.floor(since / SECOND)}s ago`;
  if (since < HOUR) return `${Math.floor(since / MINUTE)} min ago`;
  return since < DAY ? `${Math.floor(since / HOUR)}h ago` : `${Math.floor(since / DAY)}d ago`;
}

/** How long something has waited for the user, to the nearest unit. */
export function ago(instant: string, now: number): string {
  const minutes = Math.round((now - Date.parse(instant)) / MINUTE);
  if (Number.isNaN(minutes)) return "";
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours} h ago` : `${Math.round(hours / 24)} d ago`;
}

const DAY_AND_MONTH = { day: "numeric", month: "short" } as const;
const WHOLE_DATE = { ...DAY_AND_MONTH, year: "numeric" } as const;

const inCalendar = (instant: string | number | Date, form: Intl.DateTimeFormatOptions): string =>
  new Date(instant).toLocaleDateString("en-GB", form);

function dateOf(instant: unknown): Date | null {
  const isKnown = typeof instant === "string" || typeof instant === "number";
  const date = new Date(isKnown ? instant : Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** Dates are subtracted, not instants: a day may have 23 or 25 hours. */
const daysAhead = (instant: string, now: number, timeZone: string): number =>
  Math.round((Date.parse(dayKey(instant, timeZone)) - Date.parse(dayKey(now, timeZone))) / DAY);

/** "2026-01-05" */
const dayKey = (instant: string | number, timeZone: string): string =>
  localInputValue(timeZone, new Date(instant).getTime()).slice(0, 10);
