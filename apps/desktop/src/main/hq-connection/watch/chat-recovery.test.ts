import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createChatRecovery } from "./chat-recovery.ts";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const SECOND = 1000;

test("the chat is tried again, ever more slowly, until the HQ is gone", async () => {
  const tries: number[] = [];
  const recovery = createChatRecovery({
    connect: async () => {
      tries.push(Date.now() / SECOND);
      return false;
    },
    isHealthy: () => true,
  });
  await recovery.refresh();
  await vi.advanceTimersByTimeAsync(100 * SECOND);
  expect(tries).toEqual([0, 1, 3, 7, 15, 31, 61, 91]);

  recovery.stop();
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  await recovery.refresh();
  await vi.advanceTimersByTimeAsync(SECOND);
  expect(tries.slice(8)).toEqual([160, 161]);
});

test("an attempt that something newer overtook decides nothing", async () => {
  const recovery = createChatRecovery({ connect: async () => null, isHealthy: () => true });
  await recovery.refresh();
  expect(vi.getTimerCount()).toBe(0);
});
