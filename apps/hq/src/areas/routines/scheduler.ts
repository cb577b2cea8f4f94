import type { RoutineRun } from "@orvanta/desktop/shared/work.ts";
import { replyText } from "../../chat/reply-events.ts";
import type { RunEnd } from "../../chat/turns.ts";
import { clockOf, createClockWatch } from "../../lib/clock.ts";
import { oneLine } from "../../lib/text.ts";
import type { Records } from "../../store/records.ts";
import type { HqCore } from "../area.ts";
import type { Limits } from "../limits.ts";
import { openTitledChat } from "../titled-chat.ts";
import { isLive, isUndone, nextRunOf, type Routine, settled } from "./routine.ts";
import { dueRun, plannedAnew } from "./schedule.ts";

const TICK_MS = 500;

/** What a run that is due waits for, and why it is skipped when that takes too long. */
const OBSTACLES = {
  agent_disabled: "agent_disabled",
  daily_limit: "budget",
  chat_busy: "chat_busy_timeout",
} as const;

/** Starts what is due. It looks at the clock again and again, so a computer's sleep can't fool it. */
export function createScheduler(core: HqCore, routines: Records<Routine>, limits: Limits) {
  const { agents, store, startRun } = core;
  const now = clockOf(core.trials);
  const wasClockSet = createClockWatch();
  let isClosed = false;

  const put = (routine: Routine) => routines.put(routine.id, routine);
  const settle = (routine: Routine, run: RoutineRun) => put(settled(routine, run, now()));
  const isToCome = (time: string | null | undefined) => time && new Date(time) > now();

  function tick(): void {
    if (wasClockSet()) planAnew(() => true);
    for (const routine of routines.all()) {
      const { expiresAt } = routine;
      if (isLive(routine) && !isRunning(routine) && expiresAt && !isToCome(expiresAt)) {
        put({ ...routine, state: "expired", nextRunAt: null });
      } else {
        attend(routine);
      }
    }
  }

  /** The run that is due, and its routine once that is off its list. */
  function dueNow(routine: Routine) {
    const { state, schedule, nextRunAt } = routine;
    if (state !== "active" || !nextRunAt || isToCome(nextRunAt)) return null;
    const { due, passed, next, isOver } = dueRun(schedule, new Date(nextRunAt), now());
    const withNextRun: Routine = { ...routine, nextRunAt: next?.toISOString() ?? null };
    return { scheduledFor: due.toISOString(), passed, isOver, withNextRun };
  }

  /** Until a run has begun, or its time is over, it stays due. */
  function attend(routine: Routine): void {
    const run = dueNow(routine);
    if (!run) return;
    const { scheduledFor, passed, isOver, withNextRun } = run;
    if (isRunning(routine)) {
      // It fell into a long one, whose outcome stays on show.
      if (isOver) put(withNextRun);
      return;
    }
    const obstacle = obstacleTo(routine);
    if (isOver) {
      const missedCount = routine.missedCount + passed + (obstacle ? 0 : 1);
      const skipReason = obstacle ? OBSTACLES[obstacle] : "hq_off";
      settle({ ...withNextRun, missedCount }, { status: "skipped", scheduledFor, skipReason });
    } else if (!obstacle) {
      begin({ ...withNextRun, missedCount: passed }, scheduledFor);
    } else if (passed > 0) {
      // To find the newest of thousands takes its time, so only once.
      put({ ...routine, nextRunAt: scheduledFor, missedCount: routine.missedCount + passed });
    }
  }

  function obstacleTo(routine: Routine): keyof typeof OBSTACLES | null {
    const { agentId } = routine;
    const chat = ownChat(routine);
    if (agents.get(agentId).status === "disabled") return "agent_disabled";
    if (!limits.admit(agentId, chat?.id)) return "daily_limit";
    return chat?.status === "running" ? "chat_busy" : null;
  }

  /** Where it ran before, unless that is gone or each run gets a new one. */
  function ownChat({ destination, conversationId }: Routine) {
    const chat =
      destination === "main_chat" && conversationId ? store.summary(conversationId) : undefined;
    return chat?.status === "archived" ? undefined : chat;
  }

  function begin(routine: Routine, scheduledFor: string): RoutineRun {
    const { agentId, title } = routine;
    const conversationId = ownChat(routine)?.id ?? openTitledChat(core, agentId, title);
    const times = { scheduledFor, startedAt: now().toISOString() };
    const lastRun = { status: "running", ...times } as const;
    // Kept before it begins: an HQ that is killed in between must not do it again.
    put({ ...routine, conversationId, lastRun });
    const run = startRun(conversationId, turnOf(routine, scheduledFor));
    limits.countTurn(agentId, conversationId);
    const runId = store.summary(conversationId)?.activeTurnId;
    void Promise.resolve(run).then((end) => {
      const current = isClosed ? undefined : routines.get(routine.id);
      if (current) settle(current, { ...times, ...outcomeOf(end, replyOf(conversationId, runId)) });
    });
    return lastRun;
  }

  const replyOf = (chat: string, runId: string | null | undefined) =>
    store
      .messagesBefore(chat, Number.MAX_SAFE_INTEGER, 50)
      .flatMap(({ message: { content, ...message } }) =>
        message.runId === runId && content.type === "assistant" ? replyText(content.events) : [],
      )
      .join(" ");

  /** Corrects what a wrong clock has planned, once that clock has been set. */
  function planAnew(fits: (planned: Date) => boolean): void {
    for (const routine of routines.all()) {
      const { schedule, state, nextRunAt, expiresAt, lastRun } = routine;
      const isFromAhead = isToCome(lastRun?.scheduledFor);
      const wasMissed = isFromAhead && lastRun?.status === "skipped";
      const hasExpired = state === "expired" && isToCome(expiresAt);
      if (hasExpired || (wasMissed && isUndone(routine))) {
        const nextRunAt = nextRunOf(routine, now());
        put({ ...routine, state: "active", nextRunAt, lastRun: null, stoppedAt: null });
        continue;
      }
      if (state !== "active" || !nextRunAt || !fits(new Date(nextRunAt))) continue;
      const begun = lastRun?.startedAt && lastRun.scheduledFor;
      const next = plannedAnew(schedule, new Date(nextRunAt), now(), begun).toISOString();
      if (next === nextRunAt && !isFromAhead) continue;
      const wasAhead = isFromAhead || next < nextRunAt;
      const right = { lastRun: wasMissed ? null : lastRun, missedCount: 0 };
      put({ ...routine, nextRunAt: next, ...(wasAhead && right) });
    }
  }
  // What fell due while the HQ was off stays due, whatever the clock.
  planAnew((planned) => planned > now());

  // What an earlier process was running broke off with it.
  for (const routine of routines.all()) {
    if (routine.lastRun && isRunning(routine)) {
      settle(routine, { ...routine.lastRun, status: "failed" });
    }
  }
  const timer = setInterval(tick, TICK_MS).unref();

  return {
    /** Now or not at all: whoever asks for it is there to hear what is in the way. */
    runNow(routine: Routine): RoutineRun {
      const scheduledFor = now().toISOString();
      const obstacle = obstacleTo(routine);
      if (obstacle) return { status: "skipped", scheduledFor, skipReason: OBSTACLES[obstacle] };
      // It takes the place of one that is due, and of the only one.
      const isOnce = routine.schedule.kind === "once";
      const left = dueNow(routine)?.withNextRun ?? {
        ...routine,
        ...(isOnce && { nextRunAt: null }),
      };
      return begin(left, scheduledFor);
    },
    /** As others see it: a run that is due waits for what is in its way. */
    seen(routine: Routine): Routine {
      const run = isRunning(routine) ? null : dueNow(routine);
      const waitingReason = run && !run.isOver && obstacleTo(routine);
      if (!waitingReason) return routine;
      const { scheduledFor, withNextRun } = run;
      return { ...withNextRun, lastRun: { status: "running", scheduledFor, waitingReason } };
    },
    close() {
      isClosed = true;
      clearInterval(timer);
    },
  };
}

const isRunning = ({ lastRun }: Routine): boolean => lastRun?.status === "running";

function turnOf(routine: Routine, scheduledFor: string) {
  const { id: routineId, title, instructions: text, notify, lastRun } = routine;
  if (routine.purpose === "wake") {
    return { text, origin: "wake", originDetail: { kind: "wake", note: text } } as const;
  }
  // To a first run everything is new.
  const report = notify === "always" || !lastRun?.startedAt;
  const originDetail = { kind: "routine", routineId, title, scheduledFor, report } as const;
  return { text, origin: "routine", originDetail } as const;
}

function outcomeOf(end: RunEnd | null, reply: string): Pick<RoutineRun, "status" | "summary"> {
  if (!end || !("outcome" in end)) return { status: "failed" };
  if (reply.trim() === "No update.") return { status: "quiet" };
  return { status: "ran", summary: oneLine(reply, 120) };
}
