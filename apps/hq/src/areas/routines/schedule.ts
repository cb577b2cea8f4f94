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

/** What comes only once may be late by a day. */
const ONCE_LATE_MS = 24 * 60 * MINUTE_MS;

/** A run may be late by half the way to the next one: it belongs to the time that it is nearer to. */
function mostLateMs(schedule: RoutineSchedule, due: Date): number {
  const next = nextRunAfter(schedule, due);
  return next ? (next.getTime() - due.getTime()) / 2 : ONCE_LATE_MS;
}

/**
 * The newest run that is due, where `first` is the oldest: how many others lie before it, and the
 * next. It still begins, however late, while it is nearer to its own time than to the next one.
 */
export function dueRun(schedule: RoutineSchedule, first: Date, now: Date) {
  let [due, passed, next] = [first, 0, nextRunAfter(schedule, first)];
  while (next && next <= now)
    [due, passed, next] = [next, passed + 1, nextRunAfter(schedule, next)];
  const isOver = now.getTime() - due.getTime() >= mostLateMs(schedule, due);
  return { due, passed, next, isOver };
}

/**
 * When a planned run is due after the computer's clock was set. A clock that was ahead may have
 * planned it too late. One that was behind has skipped some time, in which no run was missed.
 */
export function plannedAnew(
  schedule: RoutineSchedule,
  planned: Date,
  now: Date,
  /** The time for which the last run began. */
  begun: string | undefined,
): Date {
  if (schedule.kind === "once") return planned;
  // If the clock was ahead by more than a run may be late, it was the run before.
  const hasBegun = (due: Date) =>
    due.toISOString() === begun && due.getTime() - now.getTime() < mostLateMs(schedule, due);
  if (planned > now) {
    const next = nextRunInStep(schedule, planned, now);
    return next && !hasBegun(next) ? next : planned;
  }
  const { due, next, isOver } = dueRun(schedule, planned, now);
  return (isOver || hasBegun(due)) && next ? next : due;
}

/** The first run after an instant. An interval keeps the step of the run that was planned. */
function nextRunInStep(schedule: RoutineSchedule, planned: Date, after: Date): Date | null {
  if (schedule.kind !== "interval") return nextRunAfter(schedule, after);
  const stepMs = schedule.everyMinutes * MINUTE_MS;
  const steps = Math.ceil((planned.getTime() - after.getTime()) / stepMs) - 1;
  return new Date(planned.getTime() - steps * stepMs);
}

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
