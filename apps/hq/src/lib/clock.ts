import { refreshTimeZone } from "@orvanta/desktop/shared/time-zone.ts";
import type { Trials } from "../trials/trial-file.ts";

/** The time that routines and daily limits go by; a trial can put it forward. */
export const clockOf = (trials: Trials) => (): Date =>
  new Date(Date.now() + (trials.current().clockAheadMs ?? 0));

export function nextMidnight(now: Date): Date {
  refreshTimeZone(process.env);
  return new Date(new Date(now).setHours(24, 0, 0, 0));
}
