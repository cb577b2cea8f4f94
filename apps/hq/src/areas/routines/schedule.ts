import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { RoutineSchedule } from "@orvanta/desktop/shared/work.ts";
import { Cron } from "croner";
import { invalid } from "../../failure.ts";
import { oneOf, text } from "../../routes/fields.ts";

const MINUTE_MS = 60_000;

/** The first run after an instant, or null when none is left. */
export function nextRunAfter(schedule: RoutineSchedule, after: Date): Date | null {
  if (schedule.kind === "once") return new Date(schedule.at) > after ? new Date(schedule.at) : null;
  if (schedule.kind === "interval") {
    return new Date(after.getTime() + schedule.everyMinutes * MINUTE_MS);
  }
  return new Cron(patternOf(schedule), { timezone: schedule.timezone }).nextRun(after);
}

/** From a run that is due up to now: the last one due, how many lie before it, and the next. */
export function catchUp(schedule: RoutineSchedule, first: Date, now: Date) {
  let [due, passed, next] = [first, 0, nextRunAfter(schedule, first)];
  while (next && next <= now)
    [due, passed, next] = [next, passed + 1, nextRunAfter(schedule, next)];
  return { due, passed, next };
}

/**
 * When a planned run is due after the computer's clock was set. A clock that was ahead may have
 * planned it too late. One that was behind has skipped some time, in which no run was missed.
 */
export function plannedAnew(
  schedule: RoutineSchedule,
  planned: Date,
  now: Date,
  graceMs: number,
): Date {
  if (schedule.kind === "once") return planned;
  if (planned > now) return earlier(planned, nextRunAfter(schedule, now));
  const { due, next } = catchUp(schedule, planned, now);
  return now.getTime() - due.getTime() <= graceMs ? due : (next ?? due);
}

const earlier = (one: Date, other: Date | null): Date => (other && other < one ? other : one);

function patternOf(schedule: Extract<RoutineSchedule, { timezone: string }>): string {
  if (schedule.kind === "cron") return schedule.cron;
  const [hour, minute] = schedule.at.split(":").map(Number);
  if (schedule.kind === "weekly") return `${minute} ${hour} * * ${schedule.days.join(",")}`;
  return `${minute} ${hour} * * ${schedule.kind === "daily" ? "*" : "1-5"}`;
}

/** A schedule that a client sent; cron expressions are the agents' own. */
export function readSchedule(value: unknown, now: Date): RoutineSchedule {
  const given = isRecord(value) ? value : {};
  const kind = oneOf(given, "kind", ["daily", "weekdays", "weekly", "interval", "once"]);
  if (kind === "interval") {
    const { everyMinutes } = given;
    if (isWithin(everyMinutes, 15, 10_080)) return { kind, everyMinutes };
    throw invalid("An interval is 15 minutes to 7 days long.");
  }
  const at = text(given, "at");
  if (kind === "once") {
    if (new Date(at) > now) return { kind, at: new Date(at).toISOString() };
    throw invalid("The time must be in the future.");
  }
  if (!/^([01]\d|2[0-3]):[0-5]\d$/.test(at)) throw invalid("A time is written as 08:00.");
  const timezone = knownZone(text(given, "timezone"));
  if (kind !== "weekly") return { kind, at, timezone };
  const days: unknown[] = Array.isArray(given.days) ? given.days : [];
  if (days.length > 0 && days.every((day) => isWithin(day, 1, 7))) {
    return { kind, at, days, timezone };
  }
  throw invalid("A weekly routine needs days from 1 to 7.");
}

function knownZone(timeZone: string): string {
  try {
    new Intl.DateTimeFormat("en", { timeZone });
    return timeZone;
  } catch {
    throw invalid("The time zone is not known.");
  }
}

const isWithin = (value: unknown, least: number, most: number): value is number =>
  typeof value === "number" && Number.isInteger(value) && value >= least && value <= most;
