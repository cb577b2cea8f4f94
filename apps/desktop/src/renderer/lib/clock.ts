/** The clock time of an ISO instant in a zone, as "08:05"; empty for what isn't an instant. */
export function clockInWords(instant: string, timeZone: string): string {
  if (Number.isNaN(Date.parse(instant))) return "";
  return new Intl.DateTimeFormat("en-GB", {
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
    timeZone,
  }).format(new Date(instant));
}

/**
 * The same on this computer's clock, or null for what isn't an instant. It builds no formatter:
 * selectors call it for every agent at every change, and that would freeze a long list.
 */
export const localClock = (instant: unknown): string | null =>
  typeof instant === "string" && !Number.isNaN(Date.parse(instant))
    ? new Date(instant).toTimeString().slice(0, 5)
    : null;
