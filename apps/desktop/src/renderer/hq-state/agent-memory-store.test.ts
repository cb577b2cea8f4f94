import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { MemoryEntry } from "../../shared/agents.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge } from "../testing/fake-bridge.ts";
import { useAgentMemoryStore } from "./agent-memory-store.ts";

beforeEach(() => {
  resetHqStores();
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

test.each([
  ["made", true, null],
  ["not made", false, "HQ did not answer. Try again."],
])("a change whose answer was lost is shown as %s once that is known", async (_, isMade, error) => {
  const entry = { name: "tea", content: "green" } as MemoryEntry;
  let isReachable = true;
  const read = <Value>(value: Value) =>
    isReachable ? Promise.resolve(value) : Promise.reject(new Error("HQ is not reachable."));
  installFakeBridge({
    memoryList: () => read(isMade ? [entry] : []),
    memoryGetConfig: () => read({ enabled: true, sweep: "auto" } as const),
    memoryGet: () => read(isMade ? entry : null),
    memoryPut: () => {
      isReachable = false;
      return Promise.reject(answerLost());
    },
  });
  const { load, put } = useAgentMemoryStore.getState();
  await load("a");
  const saving = put("a", "tea", () => ({ content: "green" }) as never).catch(() => {});
  await vi.advanceTimersByTimeAsync(5000);
  expect(useAgentMemoryStore.getState().error).toContain("checking");
  isReachable = true;
  await vi.advanceTimersByTimeAsync(20_000);
  await saving;
  expect(useAgentMemoryStore.getState()).toMatchObject({ memories: isMade ? [entry] : [], error });
});

test("a memory that its agent has forgotten meanwhile counts as deleted", async () => {
  installFakeBridge({
    memoryList: async () => [],
    memoryGetConfig: async () => ({ enabled: true, sweep: "auto" }),
    memoryGet: async () => null,
    memoryRemove: () => Promise.reject(new Error("The memory does not exist.")),
  });
  const { load, remove } = useAgentMemoryStore.getState();
  await load("a");
  await remove("a", "tea");
  expect(useAgentMemoryStore.getState().error).toBeNull();
});

test("a later read ends the failure of the first, but not that of a change", async () => {
  const memoryList = vi.fn(async (): Promise<MemoryEntry[]> => []);
  installFakeBridge({
    memoryList: memoryList.mockRejectedValueOnce(new Error("HQ is busy.")),
    memoryGetConfig: async () => ({ enabled: true, sweep: "auto" }),
    memoryGet: () => Promise.reject(new Error("It can't be read.")),
  });
  const { load, refresh, open } = useAgentMemoryStore.getState();
  await load("a");
  await refresh("a");
  expect(useAgentMemoryStore.getState()).toMatchObject({ isRead: true, error: null });
  await open("a", "tea").catch(() => {});
  await refresh("a");
  expect(useAgentMemoryStore.getState().error).toBe("It can't be read.");
});

test("memories that are read again without news are not drawn again", async () => {
  installFakeBridge({
    memoryList: async () => [{ name: "tea" } as MemoryEntry],
    memoryGetConfig: async () => ({ enabled: true, sweep: "auto" }),
  });
  await useAgentMemoryStore.getState().load("a");
  const draw = vi.fn();
  onTestFinished(useAgentMemoryStore.subscribe(draw));
  await useAgentMemoryStore.getState().load("a");
  expect(draw).not.toHaveBeenCalled();
});
