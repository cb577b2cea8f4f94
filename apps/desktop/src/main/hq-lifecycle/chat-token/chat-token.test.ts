import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { localTurnsRunning } from "../supervisor/turns-running.ts";
import { createChatTokenNotice } from "./rotation-notice.ts";
import { createChatTokenRotationRetry } from "./rotation-retry.ts";
import { createWebChatToken } from "./web-chat-token.ts";

describe("the account's copy of the chat token", () => {
  const setWebChatToken = vi.fn(async () => undefined);
  beforeEach(() => void setWebChatToken.mockReset());
  const create = (given: { issued?: boolean; signedIn?: boolean }) =>
    createWebChatToken({
      getIssuedGateway: async () => (given.issued ? { gatewayId: "g" } : null),
      getChatToken: async () => "chat",
      getAccountToken: async () => (given.signedIn ? "account" : null),
      controlPlane: { setWebChatToken },
    });

  test("a new token is uploaded before the HQ may use it", async () => {
    expect(await create({ signedIn: true }).upload("new")).toBe(true);
    expect(await create({ issued: true }).upload("new")).toBe(false);
    expect(setWebChatToken).not.toHaveBeenCalled();
    const enrolled = create({ issued: true, signedIn: true });
    expect(await enrolled.upload("new")).toBe(true);
    expect(setWebChatToken).toHaveBeenCalledWith("g", "new");
    setWebChatToken.mockRejectedValueOnce(new Error("offline"));
    await expect(enrolled.upload("new")).rejects.toThrow("offline");
  });

  test("the present one is repaired unless it is about to be replaced", async () => {
    const enrolled = create({ issued: true, signedIn: true });
    await enrolled.repair(async () => true);
    expect(setWebChatToken).not.toHaveBeenCalled();
    vi.spyOn(console, "warn").mockReturnValue();
    setWebChatToken.mockRejectedValueOnce(new Error("offline"));
    await enrolled.repair(async () => false);
    expect(setWebChatToken).toHaveBeenCalledWith("g", "chat");
  });
});

describe("a rotation that is due waits for an idle HQ", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test.each([
    ["idle after 3 minutes", 3, 1],
    ["busy for longer than half an hour", 40, 0],
  ])("%s", async (_case, busyMinutes, restarts) => {
    const began = Date.now();
    const restart = vi.fn(async () => undefined);
    const refresh = vi.fn(async () => undefined);
    const retry = createChatTokenRotationRetry({
      isDue: async () => true,
      isBusy: async () => Date.now() - began < busyMinutes * 60_000,
      restart,
      refresh,
    });
    const running = Promise.all([retry(), retry()]);
    await vi.advanceTimersByTimeAsync(60 * 60_000);
    await running;
    await retry();
    expect(restart).toHaveBeenCalledTimes(restarts);
    expect(refresh).toHaveBeenCalledTimes(restarts);
  });
});

test("an HQ that can't be asked counts as busy, one that isn't there doesn't", async () => {
  const answers = (execution: { activeCanonicalTurns: number; activeLegacyTurns: number }) =>
    localTurnsRunning(async () => ({ runtimeStatus: async () => ({ execution }) }));
  expect(await answers({ activeCanonicalTurns: 0, activeLegacyTurns: 0 })).toBe(false);
  expect(await answers({ activeCanonicalTurns: 0, activeLegacyTurns: 1 })).toBe(true);
  expect(await localTurnsRunning(async () => null)).toBe(false);
  expect(await localTurnsRunning(() => Promise.reject(new Error("timed out")))).toBe(true);
  // Nothing listens at that port. A very busy computer may take too long to find that out.
  const gone = new GatewayManagementClient("http://127.0.0.1:2", "key");
  await expect.poll(() => localTurnsRunning(async () => gone)).toBe(false);
});

test("the notice stays until the user closes it, and shows at its own HQ only", async () => {
  const dir = mkdtempSync(join(tmpdir(), "orvanta-notice-"));
  const announce = vi.fn();
  const isInUse = vi.fn(async () => true);
  await createChatTokenNotice(dir, isInUse, announce).open();
  expect(announce).toHaveBeenCalledOnce();
  const nextLaunch = createChatTokenNotice(dir, isInUse, announce);
  isInUse.mockResolvedValueOnce(false);
  expect(await nextLaunch.isOpen()).toBe(false);
  expect(await nextLaunch.isOpen()).toBe(true);
  await nextLaunch.close();
  await nextLaunch.close();
  expect(await nextLaunch.isOpen()).toBe(false);
  rmSync(dir, { recursive: true });
});
