import { randomUUID } from "node:crypto";
import type { RoutineRecord, RoutineRequest, RoutineRun } from "@orvanta/desktop/shared/work.ts";
import { nextRunAfter } from "./schedule.ts";

export const MOST_FAILURES = 3;

export interface Routine extends RoutineRecord {
  readonly agentId: string;
  /** Runs that failed in a row. */
  readonly failures: number;
  /** When the HQ itself paused it for them. */
  readonly stoppedAt: string | null;
}

export type RoutineWish = Pick<Routine, "agentId" | "title" | "instructions" | "schedule"> &
  Partial<Routine>;

export const newRoutine = (wish: RoutineWish, now: Date): Routine => ({
  id: randomUUID(),
  purpose: "routine",
  state: "active",
  createdBy: "user",
  destination: "main_chat",
  notify: "with_updates",
  nextRunAt: nextRunOf(wish, now),
  lastRun: null,
  expiresAt: null,
  missedCount: 0,
  conversationId: null,
  failures: 0,
  stoppedAt: null,
  ...wish,
});

/** A single run keeps its time until it has begun. */
export const nextRunOf = ({ schedule }: Pick<RoutineRequest, "schedule">, now: Date) =>
  schedule.kind === "once" ? schedule.at : (nextRunAfter(schedule, now)?.toISOString() ?? null);

export const isLive = ({ state }: Routine): boolean => state === "active" || state === "paused";

/** A single run that failed or was missed: it waits for the user, or for another time. */
export const isUndone = ({ state, nextRunAt }: Routine): boolean =>
  state === "paused" && nextRunAt === null;

/** With a run that is over: the routine ends with its last one, and stops when that or too many failed. */
export function settled(routine: Routine, lastRun: RoutineRun, now: Date): Routine {
  const isDone = lastRun.status === "ran" || lastRun.status === "quiet";
  const failures = isDone ? 0 : routine.failures + (lastRun.status === "failed" ? 1 : 0);
  const after = { ...routine, lastRun, failures };
  const isLast = isLive(routine) && routine.nextRunAt === null;
  if (isLast && isDone) return { ...after, state: "ended" };
  const hasFailed = routine.state === "active" && failures >= MOST_FAILURES;
  return isLast || hasFailed ? { ...after, state: "paused", stoppedAt: now.toISOString() } : after;
}
