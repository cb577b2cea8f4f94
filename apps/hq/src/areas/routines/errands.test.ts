/*
 * Does random things to one-time routines on a test HQ and checks after each step that none is
 * lost, forgotten or done twice. The walk keeps its own account of each errand, which deeds update
 * and look compares with the HQ's records and chats. A seed settles the choices, and a failing
 * walk reports its seed and its steps. At the end all obstacles are cleared and every errand has
 * to reach "ended".
 */
import { setTimeout as delay } from "node:timers/promises";
import type { RoutineRecord, RoutineRun } from "@orvanta/desktop/shared/work.ts";
import { afterEach, expect, test, vi } from "vitest";
import { startTestHq, type TestHq } from "../../testing/test-hq.ts";

const HOUR_MS = 3_600_000;
/**
 * Deeds in one walk, each followed by a full look at the HQ.
 */
const STEPS = 40;

/** `ERRANDS_WALK_S=1200 npx vitest run errands` goes on for 20 minutes, and names the seed of a fault. */
const WALK_S = Number(process.env.ERRANDS_WALK_S ?? 0);
/** With this one an errand is changed while it runs. */
const FIRST_SEED = Number(process.env.ERRANDS_WALK_SEED ?? 20);
/**
 * The least number of seeds: by default 20, 21, 22 and 23.
 */
const WALKS = 4;

/**
 * What the test expects of an errand, kept apart from the HQ's own record. "asked" is the upper
 * limit for "begun".
 */
interface Errand {
  readonly id: string;
  readonly text: string;
  /** How often the user has asked for it: again only after it failed or was missed. */
  asked: number;
  /** How often it has begun, as its chat tells. */
  begun: number;
  /**
   * True only for a pause that the user made. An errand that is paused for another reason has to
   * show up among the things that need the user.
   */
  isPaused: boolean;
  /**
   * Can change during a walk; the HQ learns of it with the next setTrial.
   */
  how: keyof typeof WAYS;
}

/** How its runs go. */
const WAYS = {
  well: [{ say: "Done." }],
  slowly: [{ waitMs: 200_000 }, { say: "Done." }],
  badly: [{ fail: { error: "No.", retryable: false } }],
};

let hq: TestHq | undefined;
// Needed for a walk that throws, since the test then never gets to its own removal. The real
// timers come back here as well.
afterEach(() => {
  hq?.remove();
  hq = undefined;
  vi.useRealTimers();
});

test(
  "whatever is done to single errands, each is done once, or waits for the user",
  async () => {
    // With no time given the end is already now, so only the fixed number of walks runs. Otherwise
    // new seeds follow until the time is up, and a walk that has begun is finished.
    const end = Date.now() + WALK_S * 1000;
    for (let seed = FIRST_SEED; seed < FIRST_SEED + WALKS || Date.now() < end; seed += 1) {
      const steps: string[] = [];
      await walk(seed, steps).catch((fault: Error) => {
        // The message of the same error is extended and the error thrown on, so its stack still
        // points to the check that failed.
        fault.message = `ERRANDS_WALK_SEED=${seed}: ${fault.message}\n${steps.join("\n")}`;
        throw fault;
      });
      hq?.remove();
      hq = undefined;
    }
  },
  WALK_S * 1000 + 120_000,
);

async function walk(seed: number, steps: string[]): Promise<void> {
  // All choices draw from this one sequence. One more call anywhere shifts everything after it,
  // and an old seed then stands for another walk.
  const random = createRandom(seed);
  // A whole number from 0 to count - 1. For a count of 0 it gives 0, which picks nothing from an
  // empty list.
  const below = (count: number) => Math.floor(random() * count);
  const anyWay = () => (["well", "slowly", "badly"] as const)[below(3)] ?? "well";
  const errands: Errand[] = [];
  // Names what now keeps errands from starting. As long as it isn't empty, no errand may begin.
  const inTheWay = new Set<string>();
  let aheadMs = 0;

  // The HQ looks at its clock only when the walk says so.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  // The intervals are faked before the start, so that those the HQ sets are caught. Timeouts and
  // Date stay real, and runs can go on by themselves.
  let running = await startTestHq();
  hq = running;
  const [agent] = await running.client.listAgents();
  const agentPath = `/agents/${agent?.id}`;
  // Counted from the moved clock, so that the time lies ahead for the HQ too.
  const inHours = (hours: number) => new Date(Date.now() + aheadMs + hours * HOUR_MS).toISOString();

  // Scenarios go by an errand's text, which is also its instructions, so the text decides how its
  // run goes. The object is built anew for each use and takes in the latest clock and ways.
  const trial = () => ({
    speed: 2000,
    clockAheadMs: aheadMs,
    scenarios: Object.fromEntries(errands.map(({ text, how }) => [text, WAYS[how]])),
  });
  const records = async () =>
    (await running.request<{ items: RoutineRecord[] }>("GET", `${agentPath}/routines`)).body.items;
  const isRunning = ({ lastRun }: RoutineRecord) => lastRun?.status === "running";
  /** Whoever acts on one that just ran acts on a failed one: the others refuse. */
  const wasLeft = (record: RoutineRecord) =>
    isRunning(record) || (record.state === "paused" && !record.nextRunAt);

  // Sets the trial, lets the HQ look at its clock, then holds each record against the errand it
  // belongs to.
  async function look(): Promise<void> {
    running.setTrial(trial());
    // Moves only the faked intervals; the HQ's idea of the time comes from clockAheadMs.
    vi.advanceTimersByTime(500);
    const inbox = (await running.needsYou())?.map(({ ref }) => ref.routineId);
    for (const record of await records()) {
      const { id, state, nextRunAt, conversationId: chat } = record;
      const errand = errands.find((one) => one.id === id);
      if (!errand) throw new Error(`Nobody has made ${id}.`);
      const { items } = chat ? await running.client.getConversationMessages(chat) : { items: [] };
      // Each beginning is counted by its message with the origin "routine", so earlier runs in the
      // same chat count as well.
      const begun = items.filter(({ origin }) => origin === "routine").length;
      const done = items.filter(
        ({ role, status }) => role === "assistant" && status === "completed",
      );
      const { text, asked, isPaused } = errand;
      const told = `${text}, ${JSON.stringify(record)}`;
      expect(begun, `begun too often: ${told}`).toBeLessThanOrEqual(asked);
      // With an obstacle in place, the count has to be the one from the last look.
      if (inTheWay.size > 0) expect(begun, `begun all the same: ${told}`).toBe(errand.begun);
      errand.begun = begun;
      expect(done.length, `done twice: ${told}`).toBeLessThanOrEqual(1);
      if (state === "ended") expect(done, `lost: ${told}`).toHaveLength(1);
      // A paused errand may still be running. If the user paused it, it must have kept its next
      // time; otherwise it must be in the inbox.
      const isWaiting = isRunning(record) || (isPaused ? nextRunAt : inbox?.includes(id));
      if (state === "paused") expect(isWaiting, `forgotten: ${told}`).toBeTruthy();
      // An active errand needs a time to come or a run that is going on.
      if (state === "active") expect(nextRunAt ?? isRunning(record), `idle: ${told}`).toBeTruthy();
    }
  }

  const patch = async (errand: Errand, body: object) =>
    (await running.request("PATCH", `/routines/${errand.id}`, body)).status === 200;

  /** Asks for it again, unless it is still being done. */
  async function patchAgain(errand: Errand, before: RoutineRecord, body: object): Promise<boolean> {
    const isTaken = await patch(errand, body);
    // The record is read again because a run that was going on before may be over by now. In that
    // case the patch asks for another run, and the limit rises by one.
    const after = (await records()).find(({ id }) => id === errand.id);
    if (!isTaken || !after) return false;
    if (wasLeft(before) && !isRunning(after)) errand.asked += 1;
    return true;
  }

  /** What people do, and what happens to them. */
  type Deed = (errand: Errand, record: RoutineRecord) => Promise<unknown>;
  const deeds: Record<string, Deed> = {
    async pause(errand, { state }) {
      // Only pausing an active errand makes it the user's pause. One that had already stopped
      // keeps waiting in the inbox, and a pause noted earlier isn't undone.
      if (await patch(errand, { state: "paused" })) errand.isPaused ||= state === "active";
    },
    async resume(errand, record) {
      if (await patchAgain(errand, record, { state: "active" })) errand.isPaused = false;
    },
    move: (errand, record) =>
      patchAgain(errand, record, { schedule: { kind: "once", at: inHours(1 + below(40)) } }),
    async runNow(errand, record) {
      const { body } = await running.request<RoutineRun>("POST", `/routines/${errand.id}/run`);
      // No start time means that the HQ refused, so the account stays as it is.
      if (!body.startedAt) return;
      if (wasLeft(record)) errand.asked += 1;
      errand.isPaused = false;
    },
    async change(errand) {
      errand.how = anyWay();
    },
  };
  const events: Record<string, () => Promise<unknown>> = {
    async make() {
      // Six errands at most, so that deeds often meet the same one.
      if (errands.length === 6) return;
      const text = `Errand ${errands.length + 1}`;
      const { body } = await running.request<RoutineRecord>("POST", `${agentPath}/routines`, {
        title: text,
        instructions: text,
        schedule: { kind: "once", at: inHours(1 + below(40)) },
        destination: "main_chat",
        notify: "always",
      });
      // Making it is the first time it is asked for.
      errands.push({ id: body.id, text, asked: 1, begun: 0, isPaused: false, how: anyWay() });
    },
    async disable() {
      await running.request("POST", `${agentPath}/disable`);
      // The two obstacles have names of their own, so lifting one doesn't hide that the other
      // still stands.
      inTheWay.add("off");
    },
    async enable() {
      await running.request("POST", `${agentPath}/enable`);
      inTheWay.delete("off");
    },
    async noMoney() {
      await running.request("PATCH", `${agentPath}/autonomy`, { dailyLimitUsd: 0 });
      inTheWay.add("limit");
    },
    async money() {
      await running.request("PATCH", `${agentPath}/autonomy`, { dailyLimitUsd: 50 });
      inTheWay.delete("limit");
    },
    async restart() {
      // Closing keeps the data folder, which the next HQ opens. It gets the trial at its start, or
      // it would begin with its clock not moved.
      running.close();
      running = await startTestHq(trial(), running.dataDir);
      hq = running;
    },
    async hours() {
      aheadMs += random() * 10 * HOUR_MS;
    },
    async days() {
      // Errands are planned 1 to 40 hours ahead, so a jump of up to 60 hours can pass over several
      // at once.
      aheadMs += random() * 60 * HOUR_MS;
    },
    /** The clock was ahead, and has been put right by the next start. */
    async clockBack() {
      // The sum can fall below zero, which puts the HQ's clock behind the real one.
      aheadMs -= random() * 40 * HOUR_MS;
      await events.restart?.();
    },
    // A real pause of 30 ms, in which runs can get on.
    rest: () => delay(30),
  };

  let chosen = 0;
  for (let step = 0; step < STEPS; step += 1) {
    // Most faults take several deeds to the same one.
    if (below(3) === 0) chosen = below(errands.length);
    const errand = errands[chosen];
    const record = errand && (await records()).find(({ id }) => id === errand.id);
    // Deeds can be chosen only if there is an errand with a record; before the first one is made,
    // only events can.
    const names = Object.keys({ ...events, ...(record && deeds) });
    const name = names[below(names.length)] ?? "make";
    // Noted before it is done, so that a step that throws is in the report as well.
    steps.push(`${new Date(Date.now() + aheadMs).toISOString()} ${name} ${errand?.text ?? ""}`);
    // No name is in both tables, so exactly one of these two lines does something.
    if (errand && record) await deeds[name]?.(errand, record);
    await events[name]?.();
    await look();
  }

  // With nothing in the way, what the user still wants is done.
  for (const errand of errands) errand.how = "well";
  await events.enable?.();
  await events.money?.();
  await look();
  steps.push("the end");
  // Looks, then starts every errand that is neither ended nor running. The count is taken before
  // those starts, so it reaches 0 only in a later round that finds them all ended.
  const isOver = async () => {
    await look();
    const open = (await records()).filter(({ state }) => state !== "ended");
    for (const record of open.filter((one) => !isRunning(one))) {
      const errand = errands.find(({ id }) => id === record.id);
      if (errand) await deeds.runNow?.(errand, record);
    }
    return open.length;
  };
  await expect.poll(isOver, { interval: 10 }).toBe(0);
}

/** Numbers from 0 to 1, the same for the same seed. */
function createRandom(seed: number): () => number {
  // The state is kept to 32 bits by "| 0". The result is made unsigned and divided by 2 to the
  // power of 32, so it can be 0 but never 1, and below never returns its count.
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
}
