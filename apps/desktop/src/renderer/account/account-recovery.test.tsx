// @vitest-environment happy-dom
import { cleanup, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { AccountRecovery, finishLateLoad } from "./account-recovery.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  Reflect.deleteProperty(window, "Clerk");
});

test("the session is asked for again when an answer was lost", async () => {
  installFakeBridge({});
  const sdk = {
    client: { lastActiveSessionId: "s1", signedInSessions: [] },
    setActive: vi.fn(async () => {}),
    __internal_getCachedResources: async () => {},
    __internal_reloadInitialResources: vi
      .fn(async () => {})
      .mockReturnValueOnce(new Promise<never>(() => {})),
  };
  Object.assign(window, { Clerk: sdk });
  render(<AccountRecovery />);
  await sdk.__internal_getCachedResources();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sdk.setActive).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sdk.setActive).toHaveBeenCalledExactlyOnceWith({ session: "s1" });
  expect(finishLateLoad()).toBeUndefined();
});
