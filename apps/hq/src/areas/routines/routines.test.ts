import type {
  RoutineRecord,
  RoutineRequest,
  RoutineSchedule,
} from "@orvanta/desktop/shared/work.ts";
import { afterEach, expect, test } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../../testing/test-hq.ts";
import { nextRunAfter } from "./schedule.ts";

const HOUR_MS = 3_600_000;

const berlin = (at: string) => ({ kind: "daily", at, timezone: "Europe/Berlin" }) as const;

test.each<[string, RoutineSchedule, string, string]>([
  ["across midnight", berlin("00:10"), "2026-01-05T22:55Z", "2026-01-05T23:10Z"],
  ["into summer time", berlin("08:00"), "2026-03-28T07:00Z", "2026-03-29T06:00Z"],
  ["in the hour that is left out", berlin("02:30"), "2026-03-28T01:30Z", "2026-03-29T01:00Z"],
  ["once in the hour that comes twice", berlin("02:30"), "2026-10-25T00:30Z", "2026-10-26T01:30Z"],
  [
    "over a weekend",
    { ...berlin("08:00"), kind: "weekdays" },
    "2026-01-09T07:00Z",
    "2026-01-12T07:00Z",
  ],
  [
    "on the zone's Sunday",
    { kind: "weekly", at: "06:00", days: [7], timezone: "Asia/Tokyo" },
    "2026-01-05T00:00Z",
    "2026-01-10T21:00Z",
  ],
])("the next run %s", (_name, schedule, after, next) => {
  expect(nextRunAfter(schedule, new Date(after))).toEqual(new Date(next));
});

let hq: TestHq | undefined;
afterEach(() => {
  hq?.remove();
  hq = undefined;
});

async function startWith(wish: Partial<RoutineRequest>) {
  let running = await startTestHq();
  hq = running;
  const conversation = await running.newConversation();
  const path = `/agents/${conversation.agentId}`;
  const { body: made } = await running.request<RoutineRecord>("POST", `${path}/routines`, {
    title: "Brief",
    instructions: "Sum up.",
    schedule: { kind: "interval", everyMinutes: 60 },
    destination: "main_chat",
    notify: "with_updates",
    ...wish,
  });
  const list = async () =>
    (await running.request<{ items: RoutineRecord[] }>("GET", `${path}/routines`)).body.items;
  return {
    conversation,
    made,
    list,
    running: () => running,
    routine: async () => (await list())[0],
    patch: (body: object) => running.request<RoutineRecord>("PATCH", `/routines/${made.id}`, body),
    runNow: async () => (await running.request("POST", `/routines/${made.id}/run`)).body,
    async restart(clockAheadMs: number) {
      running.close();
      running = await startTestHq({ clockAheadMs }, running.dataDir);
      hq = running;
    },
  };
}

test("a routine fires on time, counts what it missed, and keeps its time through a rename", async () => {
  const { made, routine, patch, restart, running } = await startWith({});
  expect((await patch({ title: "News" })).body.nextRunAt).toBe(made.nextRunAt);
  expect((await patch({ schedule: { kind: "interval", everyMinutes: 5 } })).status).toBe(400);

  running().setTrial({ clockAheadMs: HOUR_MS });
  const lastRun = { status: "ran", scheduledFor: made.nextRunAt };
  await expect.poll(routine).toMatchObject({ lastRun });
  running().setTrial({ clockAheadMs: 2 * HOUR_MS });
  await expect.poll(routine).toMatchObject({ lastRun: { status: "quiet" } });

  await restart(5.5 * HOUR_MS);
  await expect
    .poll(routine)
    .toMatchObject({ missedCount: 3, lastRun: { status: "skipped", skipReason: "hq_off" } });
});

test("a single run and a wake-up that fell into a downtime are made up for, one after the other", async () => {
  const at = new Date(Date.now() + HOUR_MS).toISOString();
  const { conversation, list, restart, running } = await startWith({
    schedule: { kind: "once", at },
  });
  const chat = await running().follow(conversation);
  chat.send(messageTo(conversation, "/wake 3600"));
  await chat.frame("done");

  await restart(3 * HOUR_MS);
  const ended = { state: "ended", nextRunAt: null, lastRun: { status: "ran" } };
  await expect.poll(list).toMatchObject([ended, ended]);
  const { items } = await running().client.getConversationMessages(conversation.id);
  expect(items.flatMap(({ origin }) => origin ?? [])).toEqual(["routine", "wake"]);
});

test("a run that waits for its chat never begins once the routine is switched off", async () => {
  const { conversation, routine, runNow, patch, running } = await startWith({});
  running().setTrial({ scenarios: { Ask: [{ ask: { question: "Well?" } }] } });
  const chat = await running().follow(conversation);
  const message = messageTo(conversation, "Ask");
  chat.send(message);
  await chat.frame("accepted");
  expect(await runNow()).toMatchObject({ waitingReason: "chat_busy" });
  await patch({ state: "paused" });
  chat.send({ type: "cancel", id: message.id });
  await chat.frame("done");

  // One that is asked for all the same is the only one.
  expect(await runNow()).toMatchObject({ startedAt: expect.any(String) });
  await expect.poll(routine).toMatchObject({ state: "paused", lastRun: { status: "ran" } });
  const { items } = await running().client.getConversationMessages(conversation.id);
  expect(items.flatMap(({ origin }) => origin ?? [])).toEqual(["routine"]);
});

test("a routine that keeps failing stops and needs the user until it is resumed", async () => {
  const { routine, runNow, patch, running } = await startWith({ instructions: "Break" });
  running().setTrial({ scenarios: { Break: [{ fail: { error: "No.", retryable: false } }] } });
  for (const state of ["active", "active", "paused"]) {
    await runNow();
    await expect.poll(routine).toMatchObject({ state, lastRun: { status: "failed" } });
  }
  expect(await running().needsYou()).toMatchObject([{ kind: "routine" }]);
  await patch({ state: "active" });
  expect(await running().needsYou()).toEqual([]);
});
