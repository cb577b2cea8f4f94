import type { Trials } from "../trials/trial-file.ts";

/** The time that routines and daily limits go by; a trial can put it forward. */
export const clockOf = (trials: Trials) => (): Date =>
  new Date(Date.now() + (trials.current().clockAheadMs ?? 0));
