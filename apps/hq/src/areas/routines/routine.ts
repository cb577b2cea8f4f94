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

/** A run that waits begins as soon as it can, whatever has become of its routine. */
export const unlessWaiting = (run: RoutineRun | null): RoutineRun | null =>
  run?.waitingReason ? { status: "skipped", scheduledFor: run.scheduledFor } : run;

/** A single run that was missed or failed: it waits for the user, or for another time. */
export const isUndone = ({ state, stoppedAt, nextRunAt }: Routine): boolean =>
  state === "paused" && stoppedAt !== null && nextRunAt === null;

/** With a run that is over: the routine ends with its last one, and stops when that or too many failed. */
export function settled(routine: Routine, lastRun: RoutineRun, now: Date): Routine {
  const { state, nextRunAt } = routine;
  const isDone = lastRun.status === "ran" || lastRun.status === "quiet";
  const failures = lastRun.status === "failed" ? routine.failures + 1 : 0;
  const after = { ...routine, lastRun, failures };
  const isLast = isLive(routine) && nextRunAt === null;
  if (isLast && isDone) return { ...after, state: "ended" };
  if (!isLast && (state !== "active" || failures < MOST_FAILURES)) return after;
  return { ...after, state: "paused", stoppedAt: now.toISOString() };
}
