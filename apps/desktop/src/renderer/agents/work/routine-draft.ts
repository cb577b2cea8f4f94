import type { RoutineRecord, RoutineRequest, RoutineSchedule } from "../../../shared/work.ts";
import { isEqual } from "../../lib/reuse.ts";
import { instantIn, localInputValue } from "../../words/time-zones.ts";
import { typedTime } from "../../words/typed.ts";

export interface RoutineFormState extends Omit<RoutineRequest, "schedule"> {
  readonly kind: Exclude<RoutineSchedule["kind"], "cron">;
  /** As it is typed. */
  readonly at: string;
  readonly days: readonly number[];
  readonly everyMinutes: number;
  /** On the form's local clock, as "2026-01-05T08:00", with the time as it is typed. */
  readonly onceAt: string;
}

/** The HQ sets the next run anew from every schedule that it gets, so an unchanged one stays here. */
export type RoutineEdit = Omit<RoutineRequest, "schedule"> & Partial<RoutineRequest>;

/** What is missing or wrong, and the field where it can be mended. */
export interface RoutineFault {
  readonly field: keyof RoutineFormState;
  readonly fault: string;
}

/** What is named beside the fields. It stays as it was when the form was opened. */
export interface FormUnits {
  /** That of the routine's clock time. */
  readonly zone: string;
  /** A single date is read on this computer's clock. */
  readonly localZone: string;
  readonly everyUnit: "hours" | "minutes";
}

export const everyUnitOf = ({ everyMinutes }: RoutineFormState): FormUnits["everyUnit"] =>
  everyMinutes % 60 === 0 ? "hours" : "minutes";

const INTERVAL_MINUTES = { min: 15, max: 10_080 };

export const initialState = (
  routine: RoutineRecord | null,
  localZone: string,
): RoutineFormState => ({
  title: routine?.title ?? "",
  instructions: routine?.instructions ?? "",
  destination: routine?.destination === "new_chat_each_run" ? "new_chat_each_run" : "main_chat",
  notify: routine?.notify ?? "with_updates",
  kind: "daily",
  at: "08:00",
  days: [1],
  everyMinutes: 240,
  onceAt: "",
  ...(routine && scheduleFields(routine.schedule, localZone)),
});

function scheduleFields(schedule: RoutineSchedule, localZone: string): Partial<RoutineFormState> {
  switch (schedule.kind) {
    case "daily":
    case "weekdays":
      return { kind: schedule.kind, at: schedule.at };
    case "weekly":
      return { kind: "weekly", at: schedule.at, days: schedule.days };
    case "interval":
      return { kind: "interval", everyMinutes: schedule.everyMinutes };
    case "once":
      return { kind: "once", onceAt: localInputValue(localZone, Date.parse(schedule.at)) };
    default:
      return {};
  }
}

/** What a routine says and asks for, apart from its schedule. */
export const textsOf = ({ title, instructions, destination, notify }: RoutineFormState) => ({
  title: title.trim(),
  instructions: instructions.trim(),
  destination,
  notify,
});

/** What to send, or what is missing for that. `initial` is null for a new routine. */
export function routineEdit(
  state: RoutineFormState,
  initial: RoutineFormState | null,
  units: FormUnits,
  now: number,
): RoutineEdit | RoutineFault {
  const texts = textsOf(state);
  const { title, instructions } = texts;
  if (!title) return { field: "title", fault: "Enter a name." };
  if (!instructions) return { field: "instructions", fault: "Enter the instructions." };
  // A field that cuts what is pasted wouldn't say so.
  if (title.length > 80) return tooLong("title", title, 80);
  if (instructions.length > 8192) return tooLong("instructions", instructions, 8192);
  if (initial && !scheduleFieldsChanged(state, initial)) return texts;
  const schedule = formSchedule(state, units, now);
  return "fault" in schedule ? schedule : { ...texts, schedule };
}

const tooLong = (field: "title" | "instructions", { length }: string, most: number) => ({
  field,
  fault:
    field === "title"
      ? `The name has ${length} characters. Shorten it to ${most}.`
      : `The instructions have ${length} characters. Shorten them to ${most}.`,
});

export const scheduleFieldsChanged = (a: RoutineFormState, b: RoutineFormState): boolean =>
  !isEqual(shownFields(a), shownFields(b));

/** Those of another kind may still hold what was typed there and left. */
function shownFields({ kind, at, days, everyMinutes, onceAt }: RoutineFormState) {
  if (kind === "interval") return { kind, everyMinutes };
  if (kind === "once") return { kind, onceAt };
  return kind === "weekly" ? { kind, at, days } : { kind, at };
}

function formSchedule(
  { kind, at, days, everyMinutes, onceAt }: RoutineFormState,
  { zone: timezone, localZone, everyUnit }: FormUnits,
  now: number,
): RoutineSchedule | RoutineFault {
  if (kind === "interval") {
    const { min, max } = INTERVAL_MINUTES;
    if (Number.isInteger(everyMinutes) && everyMinutes >= min && everyMinutes <= max) {
      return { kind, everyMinutes };
    }
    const range = everyUnit === "hours" ? "hours from 1 to 168" : "minutes from 15 to 10080";
    return { field: "everyMinutes", fault: `Enter a number of ${range}.` };
  }
  if (kind === "once") {
    const [date, time = ""] = onceAt.split("T");
    const instant = instantIn(localZone, `${date}T${typedTime(time)}`);
    if (Number.isNaN(instant)) return { field: "onceAt", fault: "Enter a date and time." };
    return instant > now
      ? { kind, at: new Date(instant).toISOString() }
      : { field: "onceAt", fault: "Choose a time in the future." };
  }
  const clock = { at: typedTime(at), timezone };
  if (!clock.at) return { field: "at", fault: "Enter a time." };
  if (kind !== "weekly") return { kind, ...clock };
  if (days.length === 0) return { field: "days", fault: "Choose at least one day." };
  return { kind, days: days.toSorted((a, b) => a - b), ...clock };
}
