import type { RoutineRequest } from "@orvanta/desktop/shared/work.ts";
import { conflict, found } from "../../failure.ts";
import type { Call } from "../../http/routes.ts";
import { clockOf } from "../../lib/clock.ts";
import { type Body, oneOf, text } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore, Need } from "../area.ts";
import type { Limits } from "../limits.ts";
import {
  isLive,
  isUndone,
  MOST_FAILURES,
  newRoutine,
  nextRunOf,
  type Routine,
  type RoutineWish,
} from "./routine.ts";
import { routineScenarios } from "./routine-scenarios.ts";
import { readSchedule } from "./schedule.ts";
import { createScheduler } from "./scheduler.ts";

/** Routines, which run an agent on a schedule, and wake-ups, which bring it back to a chat. */
export function openRoutines(core: HqCore, limits: Limits): Area {
  const { agents } = core;
  const routines = openRecords<Routine>(core.database, "routine");
  const forget = (isGone: (agentId: string) => boolean) =>
    routines.removeWhere(({ agentId }) => isGone(agentId));
  forget((agentId) => !agents.find(agentId));
  const scheduler = createScheduler(core, routines, limits);
  const now = clockOf(core.trials);

  function add(wish: RoutineWish): Routine {
    const routine = newRoutine(wish, now());
    return routines.put(routine.id, routine);
  }

  const get = (id: string): Routine => found(routines.get(id), "The routine");

  function live(id: string): Routine {
    const routine = get(id);
    if (!isLive(routine)) throw conflict("This routine has ended.");
    return routine;
  }

  function patch({ params: [id], body }: Call): Routine {
    const before = live(id);
    const given = { ...before, ...body };
    const isReplanned = "schedule" in body;
    if (before.schedule.kind === "once" && (isReplanned || "state" in body)) assertIdle(before);
    // Another time sets going again what was left undone.
    const state =
      isReplanned && isUndone(before) ? "active" : oneOf(given, "state", ["active", "paused"]);
    const schedule = isReplanned ? readSchedule(body.schedule, now()) : before.schedule;
    const isResumed = before.state === "paused" && state === "active";
    if (isResumed && schedule.kind === "once" && new Date(schedule.at) <= now()) {
      throw conflict("Its time has passed. Choose another one, or run it now.");
    }
    return routines.put(id, {
      ...before,
      ...wordsOf(given),
      state,
      schedule,
      ...((isResumed || isReplanned) && { nextRunAt: nextRunOf({ schedule }, now()) }),
      ...(isResumed && { failures: 0, stoppedAt: null }),
    });
  }

  function needsYou(routine: Routine): Need[] {
    const { id, agentId, conversationId, title, state, stoppedAt, lastRun } = routine;
    if (state !== "paused" || !stoppedAt || lastRun?.status === "running") return [];
    const what = lastRun?.status === "failed" ? "failed" : "was missed";
    return [
      {
        id: `routine:${id}`,
        kind: "routine",
        agentId,
        // Where the failure stands.
        conversationId: conversationId ?? undefined,
        title: `“${title}” ${isUndone(routine) ? what : `stopped after ${MOST_FAILURES} failed runs`}`,
        createdAt: stoppedAt,
        ref: { routineId: id },
      },
    ];
  }

  return {
    capabilities: ["long-horizon-v1"],
    routes: {
      "GET /agents/:id/routines": ({ params: [id] }) => {
        agents.get(id);
        const own = routines.all().filter(({ agentId }) => agentId === id);
        return { items: own.map(scheduler.seen) };
      },
      "POST /agents/:id/routines": ({ params: [id], body }) =>
        add({
          agentId: agents.get(id).id,
          ...wordsOf(body),
          schedule: readSchedule(body.schedule, now()),
        }),
      "PATCH /routines/:id": patch,
      "DELETE /routines/:id": ({ params: [id] }) => {
        routines.remove(get(id).id);
        return { ok: true };
      },
      "POST /routines/:id/run": ({ params: [id] }) => {
        const routine = live(id);
        assertIdle(routine);
        return scheduler.runNow(routine);
      },
    },
    ...routineScenarios(core, add),
    needsYou: () => routines.all().flatMap(needsYou),
    beforeArchive(id) {
      if (routines.all().some((one) => wakesIn(id, one) && one.state === "active")) {
        throw conflict("The agent will come back to this chat.", "wake_up");
      }
    },
    forgetConversation: (id) => routines.removeWhere((one) => wakesIn(id, one)),
    forgetAgent: (id) => forget((agentId) => agentId === id),
    close: scheduler.close,
  };
}

function assertIdle({ lastRun }: Routine): void {
  if (lastRun?.status === "running") throw conflict("This routine is already running.");
}

const wakesIn = (conversationId: string, routine: Routine): boolean =>
  routine.purpose === "wake" && routine.conversationId === conversationId;

const wordsOf = (body: Body): Omit<RoutineRequest, "schedule"> => ({
  title: text(body, "title").trim(),
  instructions: text(body, "instructions").trim(),
  destination: oneOf(body, "destination", ["main_chat", "new_chat_each_run"]),
  notify: oneOf(body, "notify", ["always", "with_updates"]),
});
