import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { answerLost, installFakeBridge } from "../testing/fake-bridge.ts";
import { removeCredential, saveCredential } from "./credentials.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ["replaced", () => saveCredential("key", "new")],
  ["removed", () => removeCredential("key")],
])("a key whose answer was lost doesn't come back once it was %s", async (_what, change) => {
  const credentialsSet = vi.fn(async () => {});
  for (let tries = 0; tries < 2; tries += 1) credentialsSet.mockRejectedValueOnce(answerLost());
  installFakeBridge({ credentialsSet, credentialsRemove: async () => {} });
  const old = saveCredential("key", "old");
  await vi.advanceTimersByTimeAsync(500);
  await change();
  const calls = credentialsSet.mock.calls.length;
  await vi.advanceTimersByTimeAsync(60_000);
  await old;
  expect(credentialsSet).toHaveBeenCalledTimes(calls);
});
