import { uptime } from "node:os";
import { refreshTimeZone } from "@orvanta/desktop/shared/time-zone.ts";
import type { Trials } from "../trials/trial-file.ts";

/** The time that routines and daily limits go by; a trial can put it forward. */
export const clockOf = (trials: Trials) => (): Date =>
  new Date(Date.now() + (trials.current().clockAheadMs ?? 0));

const CLOCK_SET_MS = 10_000;

/** Answers whether this computer's clock was set since it was last asked. */
export function createClockWatch(): () => boolean {
  // The computer's uptime goes on when its clock is set, and while it sleeps.
  const startedAt = () => Date.now() - uptime() * 1000;
  let known = startedAt();
  return () => {
    const before = known;
    known = startedAt();
    return Math.abs(known - before) > CLOCK_SET_MS;
  };
}

export function nextMidnight(now: Date): Date {
  refreshTimeZone(process.env);
  return new Date(new Date(now).setHours(24, 0, 0, 0));
}
