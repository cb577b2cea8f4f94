const DAY_MS = 86_400_000;

/**
 * The system's time zone by its IANA name. Where the browser finds none, as with "TZ=:/etc/localtime",
 * its clock shows UTC, and it doesn't know the name that it gives for that.
 */
export function localTimeZone(): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return timeZone === "Etc/Unknown" ? "UTC" : timeZone;
}

/** Cities whose zone still goes by the name that they had once. */
const CITIES_TODAY: Readonly<Record<string, string>> = {
  Asmera: "Asmara",
  Calcutta: "Kolkata",
  Coral_Harbour: "Atikokan",
  Dacca: "Dhaka",
  Enderbury: "Kanton",
  Faeroe: "Faroe",
  Godthab: "Nuuk",
  Katmandu: "Kathmandu",
  Kiev: "Kyiv",
  Macao: "Macau",
  Ponape: "Pohnpei",
  Rangoon: "Yangon",
  Saigon: "Ho Chi Minh",
  Thimbu: "Thimphu",
  Truk: "Chuuk",
  Ujung_Pandang: "Makassar",
  Ulan_Bator: "Ulaanbaatar",
};

/** "New York time" */
export function timeZoneInWords(zone: string): string {
  if (zone === "UTC" || zone === "Etc/UTC") return "UTC";
  const city = zone.slice(zone.lastIndexOf("/") + 1);
  return `${CITIES_TODAY[city] ?? city.replaceAll("_", " ")} time`;
}

/**
 * Whether two zones have the same clock, today and over the year ahead. One zone has several names,
 * and the browser and the HQ needn't prefer the same.
 */
export function hasSameClock(zone: string, other: string, now: number): boolean {
  if (zone === other) return true;
  const weeks = Array.from({ length: 53 }, (_, week) => now + week * 7 * DAY_MS);
  try {
    return weeks.every((instant) => offsetMs(instant, zone) === offsetMs(instant, other));
  } catch {
    // This computer doesn't know the HQ's zone.
    return false;
  }
}

/** The instant at which a zone's calendar and clock read "2026-01-05T08:00"; NaN for no such text. */
export function instantIn(zone: string, reading: string): number {
  const asUtc = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(reading)
    ? Date.parse(`${reading}Z`)
    : Number.NaN;
  if (Number.isNaN(asUtc)) return asUtc;
  // The clocks of the day before and of the day after differ around a change.
  const before = asUtc - offsetMs(asUtc - DAY_MS, zone);
  const after = asUtc - offsetMs(asUtc + DAY_MS, zone);
  const isRead = (instant: number) => localInputValue(zone, instant) === reading;
  // An hour that is left out in spring counts as the one after it.
  return isRead(after) && !isRead(before) ? after : before;
}

/** What a zone's calendar and clock read at an instant: "2026-01-05T08:00"; empty for none. */
export const localInputValue = (zone: string, instant: number): string =>
  Number.isNaN(instant)
    ? ""
    : new Date(instant + offsetMs(instant, zone)).toISOString().slice(0, 16);

/** To build one takes longer than to use it a hundred times. */
const calendars = new Map<string, Intl.DateTimeFormat>();

function calendarOf(timeZone: string): Intl.DateTimeFormat {
  const known = calendars.get(timeZone);
  if (known) return known;
  const calendar = new Intl.DateTimeFormat("en-GB", {
    timeZone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
  calendars.set(timeZone, calendar);
  return calendar;
}

function offsetMs(instant: number, zone: string): number {
  const minute = Math.floor(instant / 60_000) * 60_000;
  const parts = calendarOf(zone).formatToParts(minute);
  const part = (type: string) => Number(parts.find((one) => one.type === type)?.value);
  return (
    Date.UTC(part("year"), part("month") - 1, part("day"), part("hour"), part("minute")) - minute
  );
}
