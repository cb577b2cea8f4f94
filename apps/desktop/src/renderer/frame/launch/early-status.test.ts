/*
 * Checks that an early question about the set-up serves one reader, is dropped when the set-up
 * changes before anyone reads it, and starts early work only for "ready".
 */
import { expect, test, vi } from "vitest";
import type { SetupStatus } from "../../../shared/setup.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { askSetupStatusEarly, onceReadyEarly, readSetupStatus } from "./early-status.ts";

test("the early answer serves once, and not after a change that nobody else heard of", async () => {
  let status: SetupStatus = { state: "waiting-secure-storage" };
  const bridge = installFakeBridge({ setupStatus: async () => status });

  askSetupStatusEarly();
  // Changed after the question went out: the first read still gets the old answer, the second asks
  // anew.
  status = { state: "needs-setup" };
  expect(await readSetupStatus()).toEqual({ state: "waiting-secure-storage" });
  expect(await readSetupStatus()).toEqual({ state: "needs-setup" });

  askSetupStatusEarly();
  status = { state: "ready" };
  bridge.emit("onSetupChanged");
  expect(await readSetupStatus()).toEqual({ state: "ready" });
});

test.each<[SetupStatus["state"], number]>([
  ["ready", 1],
  ["needs-setup", 0],
])("with the early answer %s, what needs an HQ begins %i times", async (state, times) => {
  installFakeBridge({ setupStatus: async () => ({ state }) as SetupStatus });
  const begin = vi.fn();
  askSetupStatusEarly();
  onceReadyEarly(begin);
  // `onceReadyEarly` hung on the same promise before this read did, so `begin` has had its turn
  // when the calls are counted.
  expect(await readSetupStatus()).toEqual({ state });
  expect(begin).toHaveBeenCalledTimes(times);
});
