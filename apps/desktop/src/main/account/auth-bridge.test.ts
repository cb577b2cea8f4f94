import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TokenStorage } from "@clerk/electron";
import type { App } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { createDesktopClerkBridge } from "./auth-bridge.ts";

const KEY = "__clerk_client_jwt";
const { disk, keychain, file, given } = vi.hoisted(() => ({
  disk: new Map<string, string>(),
  keychain: { isLocked: false },
  file: { isHeld: false },
  given: {} as { storage: TokenStorage },
}));
vi.mock("electron", () => ({ protocol: {} }));
vi.mock("@clerk/electron", () => ({
  createClerkBridge: (options: typeof given) => Object.assign(given, options),
}));
/** As the SDK's: what a locked keychain doesn't take is kept in memory, and never tried again. */
vi.mock("@clerk/electron/storage", () => ({
  storage() {
    if (file.isHeld) throw new Error("EBUSY");
    const memory = new Map<string, string>();
    return {
      getItem: async (key: string) =>
        memory.get(key) ?? (keychain.isLocked ? null : (disk.get(key) ?? null)),
      async setItem(key: string, value: string) {
        (keychain.isLocked ? memory : disk).set(key, value);
        if (!keychain.isLocked) memory.delete(key);
      },
      removeItem: async (key: string) => void disk.delete(key),
    };
  },
}));

const start = (userData = "/nowhere") =>
  createDesktopClerkBridge({
    isPackaged: false,
    getPath: () => userData,
    getAppPath: () => userData,
    getVersion: () => "1",
    once() {},
    setAsDefaultProtocolClient() {},
  } as unknown as App);

test("an HQ that is up before the keychain is open costs neither the old sign-in nor a new one", async () => {
  disk.set(KEY, "earlier");
  keychain.isLocked = true;
  const back = start();
  await given.storage.getItem(KEY);
  await given.storage.setItem(KEY, "nobody");
  expect(await back.keychainOpened(false)).toBe(false);
  keychain.isLocked = false;
  expect(await back.keychainOpened(false)).toBe(true);
  expect(await given.storage.getItem(KEY)).toBe("earlier");
  expect(await back.keychainOpened(true)).toBe(false);
  expect(disk.get(KEY)).toBe("earlier");

  keychain.isLocked = true;
  const anew = start();
  await given.storage.setItem(KEY, "new");
  await anew.keychainOpened(true);
  expect(disk.get(KEY)).toBe("earlier");
  keychain.isLocked = false;
  await anew.keychainOpened(true);
  expect(disk.get(KEY)).toBe("new");

  await given.storage.removeItem(KEY);
  await anew.keychainOpened(true);
  expect(disk.has(KEY)).toBe(false);
});

test("a token file that can't be read for a moment signs nobody out", async () => {
  const userData = await mkdtemp(join(tmpdir(), "user-data-"));
  onTestFinished(() => rm(userData, { recursive: true }));
  await mkdir(join(userData, "clerk-tokens.json"));
  disk.set(KEY, "earlier");
  file.isHeld = true;
  start(userData);
  await expect(given.storage.getItem(KEY)).rejects.toThrow("EBUSY");
  file.isHeld = false;
  expect(await given.storage.getItem(KEY)).toBe("earlier");
});
