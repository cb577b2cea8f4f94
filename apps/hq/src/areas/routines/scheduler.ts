import type { RoutineRun } from "@orvanta/desktop/shared/work.ts";
import { replyText } from "../../chat/reply-events.ts";
import type { RunEnd } from "../../chat/turns.ts";
import { clockOf, createClockWatch } from "../../lib/clock.ts";
import { oneLine } from "../../lib/one-line.ts";
import type { Records } from "../../store/records.ts";
import type { HqCore } from "../area.ts";
import type { Limits } from "../limits.ts";
import { openTitledChat } from "../titled-chat.ts";
import { isLive, nextRunOf, type Routine, settled } from "./routine.ts";
import { catchUp, plannedAnew } from "./schedule.ts";

const TICK_MS = 500;
/** A repeating run that is found later than this was missed; a single one is made up for. */
const GRACE_MS = 2 * 60_000;
const BUSY_TIMEOUT_MS = 10 * 60_000;
const HALF_A_DAY_MS = 12 * 60 * 60_000;

/** Starts what is due. It looks at the clock again and again, so a computer's sleep can't fool it. */
export function createScheduler(core: HqCore, routines: Records<Routine>, limits: Limits) {
  const { agents, store, startRun } = core;
  const now = clockOf(core.trials);
  const wasClockSet = createClockWatch();
  let isClosed = false;
  /** When a routine's run began to wait for its chat, by a clock that nobody sets. */
  const waitingSince = new Map<string, number>();

  const put = (routine: Routine) => routines.put(routine.id, routine);
  const settle = (routine: Routine, run: RoutineRun) => put(settled(routine, run, now()));

  function tick(): void {
    if (wasClockSet()) planAnew(() => true);
    for (const routine of routines.all()) {
      const { state, lastRun, nextRunAt, expiresAt } = routine;
      if (lastRun?.status === "running") {
        if (lastRun.waitingReason) attempt(routine, lastRun.scheduledFor);
      } else if (isLive(routine) && expiresAt && new Date(expiresAt) <= now()) {
        put({ ...routine, state: "expired", nextRunAt: null });
      } else if (state === "active" && nextRunAt && new Date(nextRunAt) <= now()) {
        fire(routine, new Date(nextRunAt));
      }
    }
  }

  function fire(routine: Routine, first: Date): void {
    const { due, passed, next } = catchUp(routine.schedule, first, now());
    const scheduledFor = due.toISOString();
    const moved = { ...routine, nextRunAt: next?.toISOString() ?? null };
    if (routine.schedule.kind === "once" || now().getTime() - due.getTime() <= GRACE_MS) {
      attempt({ ...moved, missedCount: passed }, scheduledFor);
    } else {
      const missedCount = routine.missedCount + passed + 1;
      settle({ ...moved, missedCount }, { status: "skipped", scheduledFor, skipReason: "hq_off" });
    }
  }

  /** Begins a run, skips it, or leaves it waiting for the next tick. */
  function attempt(routine: Routine, scheduledFor: string): Routine {
    const { agentId, purpose, title, schedule } = routine;
    const skip = (skipReason: string) =>
      settle(routine, { status: "skipped", scheduledFor, skipReason });
    const wait = (waitingReason: string) =>
      routine.lastRun?.waitingReason === waitingReason
        ? routine
        : put({ ...routine, lastRun: { status: "running", scheduledFor, waitingReason } });

    // What comes only once waits for what is in its way; what comes again is skipped.
    const orWait = (skipReason: string, waitingReason = skipReason) =>
      schedule.kind === "once" ? wait(waitingReason) : skip(skipReason);

    if (agents.get(agentId).status === "disabled") return orWait("agent_disabled");
    const known = knownChat(routine);
    if (purpose === "wake" && !known) return skip("chat_gone");
    if (!limits.admit(agentId, known)) return orWait("budget", "daily_limit");

    const chat =
      known && routine.destination === "main_chat" ? known : openTitledChat(core, agentId, title);
    const run = startRun(chat, turnOf(routine, scheduledFor));
    if (!run) {
      const isWaiting = routine.lastRun?.waitingReason === "chat_busy";
      // Only the waiting counts: the run may have come due long before, while the computer slept.
      const since = (isWaiting && waitingSince.get(routine.id)) || performance.now();
      waitingSince.set(routine.id, since);
      const isOverdue = performance.now() - since > BUSY_TIMEOUT_MS;
      return isOverdue ? orWait("chat_busy_timeout", "chat_busy") : wait("chat_busy");
    }
    limits.countTurn(agentId, chat);
    const times = { scheduledFor, startedAt: now().toISOString() };
    const runId = store.summary(chat)?.activeTurnId;
    void run.then((end) => {
      const current = isClosed ? undefined : routines.get(routine.id);
      if (!current) return;
      const { nextRunAt } = current;
      // What came due during the run is over with it.
      const next =
        nextRunAt && new Date(nextRunAt) <= now() ? nextRunOf(current, now()) : nextRunAt;
      settle(
        { ...current, nextRunAt: next },
        { ...times, ...outcomeOf(end, replyOf(chat, runId)) },
      );
    });
    const conversationId = routine.destination === "main_chat" ? chat : null;
    return put({ ...routine, conversationId, lastRun: { status: "running", ...times } });
  }

  /** Where it ran before, and at first the agent's main chat: its oldest. */
  const knownChat = ({ agentId, conversationId }: Routine) => {
    if (!conversationId) return store.oldestOf(agentId);
    const chat = store.summary(conversationId);
    return chat && chat.status !== "archived" ? chat.id : undefined;
  };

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
      if (state === "expired" && expiresAt && new Date(expiresAt) > now()) {
        put({ ...routine, state: "active", nextRunAt: nextRunOf(routine, now()) });
        continue;
      }
      if (state !== "active" || !nextRunAt || !fits(new Date(nextRunAt))) continue;
      const planned = plannedAnew(schedule, new Date(nextRunAt), now(), GRACE_MS);
      const next = planned.toISOString();
      // A run with this date has begun. If the clock was ahead by a day, it was another one.
      const hasBegun =
        next === lastRun?.scheduledFor && planned.getTime() - now().getTime() < HALF_A_DAY_MS;
      if (next !== nextRunAt && !hasBegun) put({ ...routine, nextRunAt: next });
    }
  }
  // What was due while the HQ was off has been missed, whatever the clock.
  planAnew((planned) => planned > now());

  // What an earlier process was running broke off with it.
  for (const routine of routines.all()) {
    const { lastRun } = routine;
    if (lastRun?.status === "running" && !lastRun.waitingReason) {
      settle(routine, { ...lastRun, status: "failed" });
    }
  }
  const timer = setInterval(tick, TICK_MS).unref();

  return {
    /** A run beside the schedule, which stays as it is. */
    runNow: (routine: Routine) => attempt(routine, now().toISOString()).lastRun,
    close() {
      isClosed = true;
      clearInterval(timer);
    },
  };
}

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

function outcomeOf(end: RunEnd, reply: string): Pick<RoutineRun, "status" | "summary"> {
  if (!("outcome" in end)) return { status: "failed" };
  if (reply.trim() === "No update.") return { status: "quiet" };
  return { status: "ran", summary: oneLine(reply, 120) };
}
