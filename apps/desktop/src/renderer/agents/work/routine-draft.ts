import type { RoutineRecord, RoutineRequest, RoutineSchedule } from "../../../shared/work.ts";

export interface RoutineFormState extends Omit<RoutineRequest, "schedule"> {
  readonly kind: Exclude<RoutineSchedule["kind"], "cron">;
  readonly at: string;
  readonly days: readonly number[];
  readonly everyValue: number;
  readonly everyUnit: "hours" | "minutes";
  /** On this computer's clock, as "2026-01-05T08:00". */
  readonly onceAt: string;
}

/** The HQ sets the next run anew from every schedule that it gets, so an unchanged one stays here. */
export type RoutineEdit = Omit<RoutineRequest, "schedule"> & Partial<RoutineRequest>;

export const INTERVAL_BOUNDS = { hours: { min: 1, max: 168 }, minutes: { min: 15, max: 10_080 } };

const SCHEDULE_FIELDS = ["kind", "at", "days", "everyValue", "everyUnit", "onceAt"] as const;

export const initialState = (routine: RoutineRecord | null): RoutineFormState => ({
  title: routine?.title ?? "",
  instructions: routine?.instructions ?? "",
  destination: routine?.destination === "new_chat_each_run" ? "new_chat_each_run" : "main_chat",
  notify: routine?.notify ?? "with_updates",
  kind: "daily",
  at: "08:00",
  days: [1],
  everyValue: 4,
  everyUnit: "hours",
  onceAt: "",
  ...(routine && scheduleFields(routine.schedule)),
});

function scheduleFields(schedule: RoutineSchedule): Partial<RoutineFormState> {
  switch (schedule.kind) {
    case "daily":
    case "weekdays":
      return { kind: schedule.kind, at: schedule.at };
    case "weekly":
      return { kind: "weekly", at: schedule.at, days: schedule.days };
    case "interval": {
      const { kind, everyMinutes } = schedule;
      return everyMinutes % 60 === 0
        ? { kind, everyValue: everyMinutes / 60 }
        : { kind, everyValue: everyMinutes, everyUnit: "minutes" };
    }
    case "once":
      return { kind: "once", onceAt: localInputValue(schedule.at) };
    default:
      return {};
  }
}

function localInputValue(instant: string): string {
  const time = new Date(instant);
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

/** What to send, or the sentence that says what is missing. `initial` is null for a new routine. */
export function routineEdit(
  state: RoutineFormState,
  initial: RoutineFormState | null,
  zone: string,
  now: number,
): RoutineEdit | string {
  const { destination, notify } = state;
  const [title, instructions] = [state.title.trim(), state.instructions.trim()];
  if (!title) return "Enter a name.";
  if (!instructions) return "Enter the instructions.";
  const edit = { title, instructions, destination, notify };
  if (initial && !scheduleFieldsChanged(state, initial)) return edit;
  const schedule = formSchedule(state, zone, now);
  return typeof schedule === "string" ? schedule : { ...edit, schedule };
}

/** What was left alone isn't sent: the agent may have changed it while the form was open. */
export const changesOf = (edit: RoutineEdit, initial: RoutineFormState): Partial<RoutineEdit> =>
  Object.fromEntries(
    Object.entries(edit).filter(([field, value]) => value !== Reflect.get(initial, field)),
  );

const scheduleFieldsChanged = (a: RoutineFormState, b: RoutineFormState): boolean =>
  SCHEDULE_FIELDS.some((field) => JSON.stringify(a[field]) !== JSON.stringify(b[field]));

function formSchedule(
  { kind, at, days, everyValue, everyUnit, onceAt }: RoutineFormState,
  timezone: string,
  now: number,
): RoutineSchedule | string {
  if (kind === "interval") {
    const everyMinutes = everyUnit === "hours" ? everyValue * 60 : everyValue;
    const { min, max } = INTERVAL_BOUNDS.minutes;
    if (Number.isInteger(everyMinutes) && everyMinutes >= min && everyMinutes <= max) {
      return { kind, everyMinutes };
    }
    return everyUnit === "hours"
      ? "Enter a number of hours from 1 to 168."
      : "Enter a number of minutes from 15 to 10080.";
  }
  if (kind === "once") {
    const time = Date.parse(onceAt);
    if (Number.isNaN(time)) return "Enter a date and time.";
    return time > now ? { kind, at: new Date(time).toISOString() } : "Choose a time in the future.";
  }
  if (!/^([01]\d|2[0-3]):[0-5]\d$/.test(at)) return "Enter a time.";
  if (kind !== "weekly") return { kind, at, timezone };
  if (days.length === 0) return "Choose at least one day.";
  return { kind, at, days: days.toSorted((a, b) => a - b), timezone };
}
