import type {
  RoutineRecord,
  RoutineRequest,
  RoutineSchedule,
} from "@orvanta/desktop/shared/work.ts";
import { afterEach, expect, test, vi } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../../testing/test-hq.ts";
import { dueRun, nextRunAfter } from "./schedule.ts";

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

test.each<[string, RoutineSchedule, string, string]>([
  ["daily", berlin("08:00"), "2026-01-05T07:00Z", "2026-01-05T19:00Z"],
  ["before a day of 23 hours", berlin("08:00"), "2026-03-28T07:00Z", "2026-03-28T18:30Z"],
  [
    "before a weekend",
    { ...berlin("08:00"), kind: "weekdays" },
    "2026-01-09T07:00Z",
    "2026-01-10T19:00Z",
  ],
  [
    "weekly",
    { ...berlin("08:00"), kind: "weekly", days: [1] },
    "2026-01-05T07:00Z",
    "2026-01-08T19:00Z",
  ],
  [
    "every 15 minutes",
    { kind: "interval", everyMinutes: 15 },
    "2026-01-05T07:00Z",
    "2026-01-05T07:07:30Z",
  ],
  ["single", { kind: "once", at: "2026-01-05T07:00Z" }, "2026-01-05T07:00Z", "2026-01-06T07:00Z"],
])("a late run still begins until half the way to the next: %s", (_name, schedule, at, end) => {
  const due = new Date(at);
  const isOver = (now: number) => dueRun(schedule, due, new Date(now)).isOver;
  expect([Date.parse(end) - 1, Date.parse(end)].map(isOver)).toEqual([false, true]);
});

test("of forty runs that a night was too long for, the newest begins", () => {
  const [first, now] = [new Date("2026-01-05T22:00Z"), new Date("2026-01-06T08:05Z")];
  const due = new Date("2026-01-06T08:00Z");
  const schedule = { kind: "interval", everyMinutes: 15 } as const;
  expect(dueRun(schedule, first, now)).toMatchObject({ due, passed: 40, isOver: false });
});

let hq: TestHq | undefined;
afterEach(() => {
  hq?.remove();
  hq = undefined;
  vi.useRealTimers();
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
  const runNow = async () => (await running.request("POST", `/routines/${made.id}/run`)).body;
  return {
    conversation,
    made,
    list,
    running: () => running,
    routine: async () => (await list())[0],
    patch: (body: object) => running.request<RoutineRecord>("PATCH", `/routines/${made.id}`, body),
    runNow,
    /** Runs it once, and then has its chat wait for an answer; gives what ends that. */
    async keepChatBusy() {
      await runNow();
      await expect.poll(async () => (await list())[0]?.lastRun?.status).toBe("ran");
      const own = await running.client.getConversation((await list())[0]?.conversationId ?? "");
      running.setTrial({ scenarios: { Ask: [{ ask: { question: "Well?" } }] } });
      const chat = await running.follow(own, own.lastSeq);
      const message = messageTo(own, "Ask");
      chat.send(message);
      await chat.frame("accepted");
      return () => chat.send({ type: "cancel", id: message.id });
    },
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

  // What is late by less than half an hour begins, after a sleep and after a start.
  const isDone = async (hours: number, missedCount: number) => {
    const scheduledFor = new Date(Date.parse(made.nextRunAt ?? "") + hours * HOUR_MS).toISOString();
    const startedAt = expect.any(String);
    await expect.poll(routine).toMatchObject({ missedCount, lastRun: { scheduledFor, startedAt } });
  };
  running().setTrial({ clockAheadMs: 6.4 * HOUR_MS });
  await isDone(5, 0);
  await restart(9.4 * HOUR_MS);
  await isDone(8, 2);
});

test("a routine stays in the chat of its first run, whatever the user archives", async () => {
  const { conversation, routine, runNow, running } = await startWith({ notify: "always" });
  const { client } = running();
  const chatOfRun = async () => {
    const { startedAt } = await runNow();
    await expect.poll(routine).toMatchObject({ lastRun: { status: "ran", startedAt } });
    return (await routine())?.conversationId ?? "";
  };
  const first = await chatOfRun();
  expect(first).not.toBe(conversation.id);
  expect(await chatOfRun()).toBe(first);
  await client.archiveConversation(first);
  const second = await chatOfRun();
  expect([first, conversation.id]).not.toContain(second);
  expect(await client.getConversation(second)).toMatchObject({ title: "Brief" });
});

test("a single run and a wake-up that fell into a downtime are made up for", async () => {
  const at = new Date(Date.now() + HOUR_MS).toISOString();
  const { conversation, list, restart, running } = await startWith({
    schedule: { kind: "once", at },
  });
  const chat = await running().follow(conversation);
  chat.send(messageTo(conversation, "/wake 3600"));
  await chat.frame("done");

  await restart(3 * HOUR_MS);
  const ended = { state: "ended", nextRunAt: null, lastRun: { status: "ran" } };
  await expect.poll(list).toMatchObject([ended, { ...ended, conversationId: conversation.id }]);
});

type Started = Awaited<ReturnType<typeof startWith>>;

/** Each puts something in the way of a run, and gives what takes it away again. */
const OBSTACLES: Record<string, (started: Started) => Promise<() => unknown>> = {
  async agent_disabled({ conversation: { agentId }, running }) {
    await running().request("POST", `/agents/${agentId}/disable`);
    return () => running().request("POST", `/agents/${agentId}/enable`);
  },
  async daily_limit({ conversation: { agentId }, running }) {
    const setLimit = (dailyLimitUsd: number) =>
      running().request("PATCH", `/agents/${agentId}/autonomy`, { dailyLimitUsd });
    await setLimit(0);
    return () => setLimit(5);
  },
  chat_busy: (started) => started.keepChatBusy(),
};

const SKIP_REASONS: Readonly<Record<string, string>> = {
  agent_disabled: "agent_disabled",
  daily_limit: "budget",
  chat_busy: "chat_busy_timeout",
};

test.each(Object.entries(OBSTACLES))(
  "%s holds a run up for as long as it may be late",
  async (...row) => {
    const [waitingReason, putInTheWay] = row;
    const skipReason = SKIP_REASONS[waitingReason];
    const once = (hours: number) =>
      ({ kind: "once", at: new Date(Date.now() + hours * HOUR_MS).toISOString() }) as const;
    const schedule = once(1);
    const started = await startWith({});
    const { routine, patch, runNow, running } = started;
    const clear = await putInTheWay(started);
    running().setTrial({ clockAheadMs: 1.4 * HOUR_MS });
    await expect.poll(routine).toMatchObject({ lastRun: { waitingReason } });
    running().setTrial({ clockAheadMs: 1.6 * HOUR_MS });
    await expect.poll(routine).toMatchObject({ missedCount: 0, lastRun: { skipReason } });
    // By hand it begins at once or not at all.
    expect(await runNow()).toMatchObject({ status: "skipped", skipReason });

    running().setTrial({});
    await patch({ schedule });
    running().setTrial({ clockAheadMs: 24 * HOUR_MS });
    await expect.poll(routine).toMatchObject({ state: "active", lastRun: { waitingReason } });
    running().setTrial({ clockAheadMs: 26 * HOUR_MS });
    const missed = { status: "skipped", skipReason, scheduledFor: schedule.at };
    await expect.poll(routine).toMatchObject({ state: "paused", lastRun: missed });
    expect(await patch({ state: "active" })).toMatchObject({
      status: 409,
      body: { error: "Its time has passed. Choose another one, or run it now." },
    });

    // Another time sets it going again, and what is in the way still holds it up.
    await patch({ schedule: once(27) });
    running().setTrial({ clockAheadMs: 28 * HOUR_MS });
    await expect.poll(routine).toMatchObject({ state: "active", lastRun: { waitingReason } });
    await clear();
    await expect.poll(routine).toMatchObject({ state: "ended", lastRun: { status: "ran" } });
    expect(await runNow()).toMatchObject({ error: "This routine has ended." });
  },
);

test("what was missed is run by hand, and was never missed by a clock that is put right", async () => {
  const at = new Date(Date.now() + 24 * HOUR_MS).toISOString();
  const { routine, runNow, restart } = await startWith({ schedule: { kind: "once", at } });
  await restart(30 * 24 * HOUR_MS);
  await expect.poll(routine).toMatchObject({ state: "paused", missedCount: 1 });
  await restart(0);
  expect(await routine()).toMatchObject({ state: "active", nextRunAt: at, lastRun: null });
  await restart(30 * 24 * HOUR_MS);
  await expect.poll(routine).toMatchObject({ state: "paused" });
  await runNow();
  await expect.poll(routine).toMatchObject({ state: "ended", lastRun: { status: "ran" } });
});

test("months later and over the change to summer time a routine still runs at its hour", async () => {
  const { routine, restart, running } = await startWith({ schedule: berlin("08:00") });
  const until = (time: string) => Date.parse(time) - Date.now();
  await restart(until("2027-03-27T20:00Z"));
  const due = "2027-03-28T06:00:00.000Z";
  await expect.poll(routine).toMatchObject({ nextRunAt: due });
  running().setTrial({ clockAheadMs: until("2027-03-28T06:01Z") });
  await expect.poll(routine).toMatchObject({
    nextRunAt: "2027-03-29T06:00:00.000Z",
    lastRun: { status: "ran", scheduledFor: due },
  });
});

test("what comes due during a long run is neither missed nor in the way of what that brings", async () => {
  const { conversation, made, routine, runNow, running } = await startWith({
    instructions: "Take long",
  });
  const scenarios = { "Take long": [{ ask: { question: "Well?" } }, { say: "Two mails." }] };
  running().setTrial({ scenarios });
  await runNow();
  running().setTrial({ scenarios, clockAheadMs: 2.5 * HOUR_MS });
  const nextRunAt = new Date(Date.parse(made.nextRunAt ?? "") + 2 * HOUR_MS).toISOString();
  await expect.poll(routine).toMatchObject({ nextRunAt, lastRun: { status: "running" } });
  const id = (await routine())?.conversationId ?? "";
  const chat = await running().follow({ ...conversation, id });
  const { activeTurnId } = await running().client.getConversation(id);
  chat.send({ type: "cancel", id: activeTurnId ?? "" });
  await expect.poll(routine).toMatchObject({ missedCount: 0, lastRun: { status: "ran" } });
});

test("a run that waits for its chat never begins once the routine is switched off", async () => {
  const { routine, runNow, patch, keepChatBusy, running } = await startWith({});
  const free = await keepChatBusy();
  running().setTrial({ clockAheadMs: HOUR_MS });
  await expect.poll(routine).toMatchObject({ lastRun: { waitingReason: "chat_busy" } });
  await patch({ state: "paused" });
  free();
  const chat = (await routine())?.conversationId ?? "";
  const state = async () => (await running().client.getConversation(chat)).status;
  await expect.poll(state).toBe("idle");

  // One that is asked for all the same is the only one.
  expect(await runNow()).toMatchObject({ startedAt: expect.any(String) });
  await expect.poll(routine).toMatchObject({ state: "paused", lastRun: { status: "quiet" } });
  const { items } = await running().client.getConversationMessages(chat);
  expect(items.flatMap(({ origin }) => origin ?? [])).toEqual(["routine", "routine"]);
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

test.each([
  ["minutes", HOUR_MS / 4],
  ["a day", 24 * HOUR_MS],
  ["a year", 365 * 24 * HOUR_MS],
])("a clock that was ahead by %s leaves nothing behind", async (_name, aheadMs) => {
  const daily = { kind: "daily", at: "08:00", timezone: "UTC" } as const;
  const { conversation, made, routine, restart, running } = await startWith({ schedule: daily });
  const limit = `/agents/${conversation.agentId}/autonomy`;
  const status = async () => (await running().request("GET", limit)).body;
  const { resetsAt } = await status();
  await restart(aheadMs);
  const chat = await running().follow(conversation);
  chat.send(messageTo(conversation, "/limit"));
  await chat.frame("done");
  // It may have run early, and is due again no later than tomorrow.
  await restart(0);
  const next = Date.parse((await routine())?.nextRunAt ?? "") - Date.parse(made.nextRunAt ?? "");
  expect([0, 24 * HOUR_MS]).toContain(next);
  expect(await routine()).toMatchObject({ missedCount: 0 });
  expect(await status()).toMatchObject({ resetsAt, limitReached: true });
  running().setTrial({ clockAheadMs: 24 * HOUR_MS });
  expect(await status()).toMatchObject({ limitReached: false });
});

test.each([
  ["an hour", HOUR_MS],
  ["a year", 365 * 24 * HOUR_MS],
])(
  "a clock that is put right by %s while the HQ runs changes no plan and no order",
  async (_name, wrongMs) => {
    // None is due within these hours, whenever the test runs.
    const at = new Date(Date.now() + 6 * HOUR_MS).toISOString().slice(11, 16);
    const daily = { kind: "daily", at, timezone: "UTC" } as const;
    const { conversation, made, routine, restart, running } = await startWith({ schedule: daily });
    const rightNow = Date.now();
    const start = performance.now();
    const setClock = (ahead: number) =>
      vi.setSystemTime(rightNow + performance.now() - start + ahead);
    const chats = async () =>
      (await running().client.listConversations()).items.map(({ id, updatedAt }) => ({
        id,
        isPast: Date.parse(updatedAt) <= rightNow + 60_000,
      }));

    vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
    // The HQ looks after its clock every few seconds.
    const look = () => vi.advanceTimersByTime(6000);
    setClock(-wrongMs);
    await restart(0);
    const behind = await running().newConversation();
    expect((await chats())[0]?.id).toBe(behind.id);
    setClock(wrongMs);
    const ahead = await running().newConversation();
    look();
    setClock(0);
    look();
    expect(await chats()).toEqual(
      [ahead, behind, conversation].map(({ id }) => ({ id, isPast: true })),
    );
    expect(await routine()).toMatchObject({ missedCount: 0, nextRunAt: made.nextRunAt });
  },
);

test("a clock that is put back by a day while a routine waits costs no run", async () => {
  const daily = { kind: "daily", at: "08:00", timezone: "UTC" } as const;
  const { made, routine, restart, keepChatBusy } = await startWith({ schedule: daily });
  const due = Date.parse(made.nextRunAt ?? "");
  vi.useFakeTimers({ toFake: ["Date"] });
  vi.setSystemTime(due - 60_000);
  await restart(0);
  const free = await keepChatBusy();
  vi.setSystemTime(due + 1000);
  await expect.poll(routine).toMatchObject({ lastRun: { waitingReason: "chat_busy" } });
  vi.setSystemTime(due + 1000 - 24 * HOUR_MS);
  await expect.poll(routine).toMatchObject({ nextRunAt: made.nextRunAt });
  free();
  await expect.poll(routine).toMatchObject({
    nextRunAt: made.nextRunAt,
    lastRun: { status: "ran" },
  });
});
