import type { Trials } from "../trials/trial-file.ts";

/** The time that routines and daily limits go by; a trial can put it forward. */
export const clockOf = (trials: Trials) => (): Date =>
  new Date(Date.now() + (trials.current().clockAheadMs ?? 0));

/** A process keeps the time zone of its start, through any journey. This makes it look again. */
export function nextMidnight(now: Date): Date {
  if (process.env.TZ === undefined) Reflect.deleteProperty(process.env, "TZ");
  return new Date(new Date(now).setHours(24, 0, 0, 0));
}
