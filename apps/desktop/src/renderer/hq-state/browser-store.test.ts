import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { BrowserInstall, BrowserStatus } from "../../shared/hq.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge } from "../testing/fake-bridge.ts";
import { useBrowserStore } from "./browser-store.ts";

const store = useBrowserStore.getState;
const IDLE: BrowserInstall = { state: "idle", done: 0, total: 0 };

/** Each read takes the next state, and the last for ever; null fails. */
function startHq(
  states: readonly (BrowserInstall["state"] | null)[],
  browserInstall = async () => IDLE,
) {
  let reads = 0;
  installFakeBridge({
    browserInstall,
    async browserStatus() {
      const state = states[Math.min(reads++, states.length - 1)];
      if (!state) throw new Error("No");
      return { install: { ...IDLE, state } } as BrowserStatus;
    },
  });
  return () => reads;
}

beforeEach(() => {
  vi.useFakeTimers();
  resetHqStores();
});
afterEach(() => vi.useRealTimers());

it.each([
  [["idle", "downloading", "verifying", "done"], 5],
  [["downloading", "failed"], 2],
  [[null, null, null, null, "downloading", null], 10],
] as const)("an install that goes %j is read %i times", async (states, count) => {
  const reads = startHq(states);
  await store().install();
  await store().install();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads()).toBe(count);
});

it.each([
  ["its page goes", () => store().stopPolling()],
  ["another HQ becomes active", resetHqStores],
])("no poll starts for a request that is answered after %s", async (_, leave) => {
  const reads = startHq(["downloading"]);
  const asked = store().install();
  leave();
  await asked;
  await vi.advanceTimersByTimeAsync(5000);
  expect(reads()).toBe(0);
});

it("an install whose answer was lost is followed like any other", async () => {
  const lost = vi.fn(async () => IDLE).mockRejectedValueOnce(answerLost());
  const reads = startHq(["downloading", "done"], lost);
  void store().install();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([reads(), store().statusError]).toEqual([3, null]);
});
