import { describe, expect, it, vi } from "vitest";
import type {
  GoalCommandAnswer,
  GoalRecord,
  GoalSnapshot,
  NeedsYouItem,
} from "../../shared/work.ts";
import { useNeedsYouStore } from "../hq-state/needs-you-store.ts";
import { failure, installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { createGoalStore } from "./goal-store.ts";
import { createThreadStore } from "./thread-store.ts";

describe("goals", () => {
  const snapshot = (cursor: number, controlRevision = 1): GoalSnapshot => ({
    cursor,
    agentId: "a1",
    goal: { id: "g1", controlRevision } as GoalRecord,
  });

  it("are read once for all who ask, and never over a command's newer answer", async () => {
    const reads = [Promise.withResolvers<GoalSnapshot>(), Promise.withResolvers<GoalSnapshot>()];
    const pending = [...reads];
    const { calls } = installFakeBridge({
      goalGet: () => pending.shift()?.promise ?? refuse("Too many reads"),
      goalCommand: async () => ({ ok: true, result: { snapshot: snapshot(3, 2) } }),
    });
    const { getState } = createGoalStore();
    const first = Promise.all([getState().load("c1"), getState().load("c1")]);
    reads[0]?.resolve(snapshot(1));
    await first;
    expect(calls).toHaveLength(1);

    const late = getState().load("c1");
    await getState().command("c1", { type: "pause" });
    reads[1]?.resolve(snapshot(9));
    await late;
    expect(getState().snapshots.c1).toEqual(snapshot(3, 2));
    expect(calls.at(-1)?.[2]).toMatchObject({ goalId: "g1", expectedControlRevision: 1 });
  });

  it("show what has happened since a command whose answer is late", async () => {
    const answer = Promise.withResolvers<GoalCommandAnswer>();
    const news = Promise.withResolvers<GoalSnapshot>();
    const reads = [Promise.resolve(snapshot(1)), news.promise];
    installFakeBridge({
      goalGet: () => reads.shift() ?? refuse("Too many reads"),
      goalCommand: () => answer.promise,
    });
    const { getState } = createGoalStore();
    await getState().load("c1");
    const command = getState().command("c1", { type: "resume" });
    getState().refreshForConversation("c1");
    answer.resolve({ ok: true, result: { snapshot: snapshot(2) } });
    await command;
    news.resolve(snapshot(3));
    await expect.poll(() => getState().snapshots.c1?.cursor).toBe(3);
  });

  it("are read again after a conflict, and keep the refusal on show unless all is as asked", async () => {
    let cursor = 0;
    let status = "active";
    installFakeBridge({
      goalGet: async () => ({
        cursor: ++cursor,
        agentId: "a1",
        goal: { id: "g1", status } as GoalRecord,
      }),
      goalCommand: async () => ({
        ok: false,
        status: 409,
        error: { reason: "revision_conflict", message: "x", retryable: true, snapshot: null },
        message: "x",
      }),
    });
    const { getState } = createGoalStore();
    await getState().command("c1", { type: "pause" });
    expect(getState()).toMatchObject({
      snapshots: { c1: { cursor: 2 } },
      errors: { c1: "The goal changed. Try again." },
      pending: {},
    });

    status = "paused";
    await getState().command("c1", { type: "pause" });
    expect(getState().errors.c1).toBeNull();
  });

  it("take the refusal of one goal's command along, so that it isn't told of the next goal", async () => {
    let goal = { id: "g1" } as GoalRecord;
    let cursor = 0;
    installFakeBridge({
      goalGet: async () => ({ cursor: ++cursor, agentId: "a1", goal }),
      goalCommand: () => refuse("Busy"),
    });
    const { getState } = createGoalStore();
    await getState().command("c1", { type: "pause" });
    await getState().load("c1");
    expect(getState().errors.c1).toBe("Busy");
    goal = { id: "g2" } as GoalRecord;
    await getState().load("c1");
    expect(getState().errors.c1).toBeNull();
  });

  it("are read anew after a lost line, with which the HQ may have lost its last changes", async () => {
    const hanging = Promise.withResolvers<GoalSnapshot>();
    const answers = [Promise.resolve(snapshot(5)), hanging.promise, Promise.resolve(snapshot(2))];
    installFakeBridge({ goalGet: () => answers.shift() ?? refuse("Too many reads") });
    const { getState } = createGoalStore();
    await getState().load("c1");
    const late = getState().load("c1");
    getState().refreshAll();
    hanging.reject(new Error("HQ is not reachable."));
    await late;
    expect(getState()).toMatchObject({ snapshots: { c1: { cursor: 2 } }, errors: {} });
  });

  it("show a failed read until one succeeds, and know an HQ without goals", async () => {
    installFakeBridge({ goalGet: () => refuse("HQ not running") });
    const { getState } = createGoalStore();
    await getState().load("c1");
    expect(getState().errors.c1).toBe("HQ not running");
    await getState().command("c1", { type: "pause" });
    expect(getState().errors.c1).toBe("HQ not running");
    installFakeBridge({ goalGet: async () => null });
    await getState().load("c1");
    expect(getState()).toMatchObject({ errors: { c1: null }, snapshots: { c1: null } });
    await getState().command("c1", { type: "pause" });
    expect(getState().errors.c1).toBe("Goals are not available on this HQ.");
  });
});

describe("threads", () => {
  it("show the HQ's state after a refused action, and why it was refused", async () => {
    const detail = { thread: { id: "t1", participants: [{ conversationId: "c1" }] }, messages: [] };
    const { calls } = installFakeBridge({
      threadGet: async () => detail as never,
      threadAction: () => refuse("Closed already"),
    });
    const { getState } = createThreadStore();
    await getState().act("t1", "pause");
    expect(getState()).toMatchObject({ errors: { t1: "Closed already" }, details: { t1: detail } });
    getState().refreshForConversation("elsewhere");
    expect(calls).toHaveLength(2);
    getState().refreshForConversation("c1");
    expect(calls).toHaveLength(3);
    expect(getState().errors).toEqual({ t1: "Closed already" });
    await getState().retry("t1");
    expect(getState().errors).toEqual({ t1: null });
  });

  it("need nobody any more once they are closed", async () => {
    const thread = { id: "t1", state: "closed", participants: [] };
    installFakeBridge({
      threadAction: async () => thread as never,
      threadGet: async () => ({ thread, messages: [] }) as never,
      needsYouList: async () => ({ items: [] }),
    });
    useNeedsYouStore.setState({ items: [{ id: "thread:t1" } as NeedsYouItem] });
    await createThreadStore().getState().act("t1", "close");
    expect(useNeedsYouStore.getState().items).toEqual([]);
  });
});

it("say of a goal and a thread what became of a change whose answer was lost for long", async () => {
  vi.useFakeTimers();
  const lost = () => Promise.reject(failure("Try again", "hqAnswerLost"));
  installFakeBridge({
    goalGet: vi
      .fn(lost)
      .mockImplementationOnce(async () => ({ cursor: 1, agentId: "a1", goal: null }) as never),
    goalCommand: lost,
    threadGet: lost,
    threadAction: lost,
  });
  const [goals, threads] = [createGoalStore(), createThreadStore()];
  const changes = [
    goals.getState().command("c1", { type: "pause" }),
    threads.getState().act("t1", "pause"),
  ];
  const said = () =>
    [goals.getState(), threads.getState()].map(({ errors, pending }) => [
      Object.values(errors),
      Object.values(pending),
    ]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(said()).toEqual([
    [["HQ did not answer. We are checking whether this was done."], ["pause"]],
    [["HQ did not answer. We are checking whether this was done."], ["pause"]],
  ]);
  const thread = { id: "t1", state: "paused", participants: [] };
  const goal = { status: "paused" };
  installFakeBridge({
    goalGet: async () => ({ cursor: 2, agentId: "a1", goal }) as never,
    threadGet: async () => ({ thread, messages: [] }) as never,
  });
  await vi.advanceTimersByTimeAsync(20_000);
  await Promise.all(changes);
  expect(said()).toEqual([
    [[null], []],
    [[null], []],
  ]);
  vi.useRealTimers();
});

it("read a goal and a thread once more that changed during their first read", async () => {
  const [first, thread] = [Promise.withResolvers<GoalSnapshot>(), { id: "t1", participants: [] }];
  const goalGet = vi
    .fn(async (): Promise<GoalSnapshot> => ({ cursor: 2, agentId: "a1", goal: null }))
    .mockReturnValueOnce(first.promise);
  const threadGet = vi.fn(async () => ({ thread, messages: [] }) as never);
  installFakeBridge({ goalGet, threadGet });
  const [goals, threads] = [createGoalStore().getState, createThreadStore().getState];
  const reads = [goals().load("c1"), threads().load("t1")];
  for (const store of [goals(), threads()]) store.refreshForConversation("c1");
  first.resolve({ cursor: 1, agentId: "a1", goal: null });
  await Promise.all(reads);
  await expect.poll(() => goals().snapshots.c1?.cursor).toBe(2);
  expect(threadGet).toHaveBeenCalledTimes(2);
});

it("show what was read of a goal, although it has changed once more meanwhile", async () => {
  const snapshot = (cursor: number) => Promise.resolve({ cursor, agentId: "a1", goal: null });
  const goalGet = vi
    .fn(() => new Promise<GoalSnapshot>(() => {}))
    .mockReturnValueOnce(snapshot(1))
    .mockReturnValueOnce(snapshot(2));
  installFakeBridge({ goalGet });
  const { getState } = createGoalStore();
  await getState().load("c1");
  getState().refreshForConversation("c1");
  getState().refreshForConversation("c1");
  await expect.poll(() => getState().snapshots.c1?.cursor).toBe(2);
});
