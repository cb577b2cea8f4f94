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
import { catchUp, plannedAnew } from "./schedule.ts";

const TICK_MS = 500;
const HALF_A_DAY_MS = 12 * 60 * 60_000;

/** How late a run may begin by itself. What comes again has another time soon. */
const LATEST_MS = { once: 2 * HALF_A_DAY_MS, again: 10 * 60_000 };

const waits = (waitingReason: string) => ({ status: "running", waitingReason }) as const;
const skipped = (skipReason: string) => ({ status: "skipped", skipReason }) as const;

/**
 * What becomes of a run that is due, by what is in its way. What comes only once waits for that, and
 * is missed when it takes too long; then it stands there until the user runs it.
 */
const INSTEAD = {
  once: {
    agent_disabled: waits("agent_disabled"),
    daily_limit: waits("daily_limit"),
    chat_busy: waits("chat_busy"),
    waited_long: skipped("missed"),
    hq_off: skipped("missed"),
  },
  again: {
    agent_disabled: skipped("agent_disabled"),
    daily_limit: skipped("budget"),
    chat_busy: waits("chat_busy"),
    waited_long: skipped("chat_busy_timeout"),
    hq_off: skipped("hq_off"),
  },
} as const;

/** Starts what is due. It looks at the clock again and again, so a computer's sleep can't fool it. */
export function createScheduler(core: HqCore, routines: Records<Routine>, limits: Limits) {
  const { agents, store, startRun } = core;
  const now = clockOf(core.trials);
  const wasClockSet = createClockWatch();
  let isClosed = false;

  const put = (routine: Routine) => routines.put(routine.id, routine);
  const settle = (routine: Routine, run: RoutineRun) => put(settled(routine, run, now()));

  function tick(): void {
    if (wasClockSet()) planAnew(() => true);
    for (const routine of routines.all()) {
      const { state, lastRun, nextRunAt, expiresAt } = routine;
      const isDue = state === "active" && nextRunAt !== null && new Date(nextRunAt) <= now();
      if (lastRun?.status === "running") {
        // What comes again is over with the run that it fell into.
        if (isDue && paceOf(routine) === "again") put(dueNow(routine, nextRunAt).moved);
        else if (lastRun.waitingReason) attempt(routine, lastRun.scheduledFor);
      } else if (isLive(routine) && expiresAt && new Date(expiresAt) <= now()) {
        put({ ...routine, state: "expired", nextRunAt: null });
      } else if (isDue) {
        const { scheduledFor, passed, moved } = dueNow(routine, nextRunAt);
        const missedCount = isLate(routine, scheduledFor)
          ? routine.missedCount + passed + 1
          : passed;
        attempt({ ...moved, missedCount }, scheduledFor);
      }
    }
  }

  function dueNow(routine: Routine, first: string) {
    const { due, passed, next } = catchUp(routine.schedule, new Date(first), now());
    const moved: Routine = { ...routine, nextRunAt: next?.toISOString() ?? null };
    return { scheduledFor: due.toISOString(), passed, moved };
  }

  const isLate = (routine: Routine, scheduledFor: string): boolean =>
    now().getTime() - Date.parse(scheduledFor) > LATEST_MS[paceOf(routine)];

  /** Begins a run, or does what the table says instead. */
  function attempt(routine: Routine, scheduledFor: string): Routine {
    const { agentId, title, lastRun: before } = routine;
    const instead = (obstacle: keyof typeof INSTEAD.once): Routine => {
      const run = { scheduledFor, ...INSTEAD[paceOf(routine)][obstacle] };
      if (run.status === "skipped") return settle(routine, run);
      const isKnown = before?.waitingReason === run.waitingReason;
      return isKnown ? routine : put({ ...routine, lastRun: run });
    };
    if (isLate(routine, scheduledFor)) {
      return instead(before?.waitingReason ? "waited_long" : "hq_off");
    }
    if (agents.get(agentId).status === "disabled") return instead("agent_disabled");
    const own = ownChat(routine);
    if (!limits.admit(agentId, own)) return instead("daily_limit");
    const conversationId = own ?? openTitledChat(core, agentId, title);
    const run = startRun(conversationId, turnOf(routine, scheduledFor));
    if (!run) return instead("chat_busy");

    limits.countTurn(agentId, conversationId);
    const times = { scheduledFor, startedAt: now().toISOString() };
    const runId = store.summary(conversationId)?.activeTurnId;
    void run.then((end) => {
      const current = isClosed ? undefined : routines.get(routine.id);
      if (current) settle(current, { ...times, ...outcomeOf(end, replyOf(conversationId, runId)) });
    });
    const lastRun: RoutineRun = { status: "running", ...times };
    // Begun before its time, a single run is not due once more.
    const nextRunAt = paceOf(routine) === "once" ? null : routine.nextRunAt;
    return put({ ...routine, conversationId, nextRunAt, lastRun });
  }

  /** Where it ran before, unless that is gone or each run gets a new one. */
  function ownChat({ destination, conversationId }: Routine): string | undefined {
    const chat = destination === "main_chat" && conversationId && store.summary(conversationId);
    return chat && chat.status !== "archived" ? chat.id : undefined;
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
      const end = isUndone(routine) ? lastRun?.scheduledFor : state === "expired" && expiresAt;
      if (end && new Date(end) > now()) {
        put({ ...routine, state: "active", nextRunAt: nextRunOf(routine, now()), lastRun: null });
        continue;
      }
      if (state !== "active" || !nextRunAt || !fits(new Date(nextRunAt))) continue;
      const planned = plannedAnew(schedule, new Date(nextRunAt), now(), LATEST_MS.again);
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

const paceOf = ({ schedule }: Routine) => (schedule.kind === "once" ? "once" : "again");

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
