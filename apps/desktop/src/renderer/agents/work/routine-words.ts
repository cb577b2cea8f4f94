import type { RoutineRecord, RoutineRun, RoutineSchedule } from "../../../shared/work.ts";
import { SKIP_WORDS } from "../../hq-state/skip-words.ts";
import { dotted } from "../../words/dotted.ts";
import { listInWords } from "../../words/list-in-words.ts";
import { plural } from "../../words/plural.ts";
import { hasSameClock, timeZoneInWords } from "../../words/time-zones.ts";
import { dayMonth, whenInWords } from "../../words/times.ts";
import { withoutMarks } from "../../words/without-marks.ts";

const WEEKDAY_NAMES = [
  "Mondays",
  "Tuesdays",
  "Wednesdays",
  "Thursdays",
  "Fridays",
  "Saturdays",
  "Sundays",
];

const WAITING_WORDS = new Map([
  ["daily_limit", "Waiting for the daily limit"],
  ["chat_busy", "Waiting for the chat"],
  ["agent_disabled", "Waiting until the agent is enabled"],
]);

export function scheduleInWords(
  schedule: RoutineSchedule,
  localZone: string,
  now: number = Date.now(),
): string {
  const time = ({ at, timezone }: { at: string; timezone: string }) =>
    hasSameClock(timezone, localZone, now) ? at : `${at} (${timeZoneInWords(timezone)})`;
  switch (schedule.kind) {
    case "daily":
      return `Every day at ${time(schedule)}`;
    case "weekdays":
      return `Weekdays at ${time(schedule)}`;
    case "weekly": {
      const days = schedule.days.toSorted((a, b) => a - b);
      return `${listInWords(days.flatMap((day) => WEEKDAY_NAMES[day - 1] ?? []))} at ${time(schedule)}`;
    }
    case "interval":
      return intervalInWords(schedule.everyMinutes);
    case "once":
      return `Once at ${whenInWords(schedule.at, now, localZone)}`;
    default:
      return "Custom schedule";
  }
}

function intervalInWords(minutes: number): string {
  if (minutes % 1440 === 0) return minutes === 1440 ? "Every day" : `Every ${minutes / 1440} days`;
  if (minutes % 60 === 0) return minutes === 60 ? "Every hour" : `Every ${minutes / 60} hours`;
  return `Every ${minutes} minutes`;
}

export const deliveryInWords = ({ destination, notify }: RoutineRecord): string =>
  dotted(
    destination === "new_chat_each_run" ? "a new chat each run" : "main chat",
    notify === "with_updates" ? "only when there is an update" : "every run",
  );

export function lastRunInWords(run: RoutineRun | null, now: number, zone: string): string | null {
  if (!run) return null;
  const when = whenInWords(run.startedAt ?? run.scheduledFor, now, zone);
  switch (run.status) {
    case "running":
      return WAITING_WORDS.get(run.waitingReason ?? "") ?? "Running now";
    case "quiet":
      return `Last: ${when} · No update`;
    case "ran":
      return dotted(
        `Last: ${when}`,
        withoutMarks(run.summary ?? "")
          .replace(/\s+/g, " ")
          .trim(),
      );
    case "skipped":
      return dotted(`Skipped ${when}`, SKIP_WORDS.get(run.skipReason));
    case "failed":
      return `Failed ${when}`;
    default:
      return `Last: ${when}`;
  }
}

/** A single run that failed or was skipped: nothing comes of it until the user says so. */
export const isUndone = ({ schedule, state, nextRunAt, lastRun }: RoutineRecord): boolean =>
  schedule.kind === "once" &&
  state === "paused" &&
  !nextRunAt &&
  (lastRun?.status === "failed" || lastRun?.status === "skipped");

export function routineNotes(
  routine: RoutineRecord,
  agentName: string,
  now: number,
  zone: string,
): string[] {
  const { createdBy, schedule, state, expiresAt, missedCount } = routine;
  return [
    createdBy === "agent" && `by ${agentName}`,
    state === "ended" || state === "expired"
      ? state
      : expiresAt && `expires ${dayMonth(expiresAt, now, zone)}`,
    // The only run says so itself.
    schedule.kind !== "once" &&
      missedCount > 0 &&
      `missed ${plural(missedCount, "run")} while HQ was off`,
  ].flatMap((note) => note || []);
}

export const wakeUpNote = (title: string): string => title.replace(/^wake-up:\s*/i, "") || title;
