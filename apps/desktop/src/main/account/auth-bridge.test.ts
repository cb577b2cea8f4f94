import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TokenStorage } from "@clerk/electron";
import type { App } from "electron";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createDesktopClerkBridge } from "./auth-bridge.ts";

const KEY = "__clerk_client_jwt";
const { keychain, given } = vi.hoisted(() => ({
  keychain: { isLocked: false },
  given: {} as { storage: TokenStorage },
}));
vi.mock("electron", () => ({
  protocol: {},
  safeStorage: {
    isAsyncEncryptionAvailable: async () => !keychain.isLocked,
    encryptStringAsync: async (text: string) => Buffer.from(text),
    decryptStringAsync: async (bytes: Buffer) => ({ result: bytes.toString() }),
  },
}));
vi.mock("@clerk/electron", () => ({
  createClerkBridge: (options: typeof given) => Object.assign(given, options),
}));

let userData: string;
let path: string;
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), "user-data-"));
  path = join(userData, "clerk-tokens.json");
  onTestFinished(() => rm(userData, { recursive: true }));
});

/** As the SDK's own storage writes it. */
const writeToken = (token: string) =>
  writeFile(path, JSON.stringify({ [KEY]: `enc:${Buffer.from(token).toString("base64")}` }));
const storedToken = async () => {
  const stored = JSON.parse(await readFile(path, "utf8"))[KEY];
  return stored && Buffer.from(stored.slice("enc:".length), "base64").toString();
};

const start = () =>
  createDesktopClerkBridge({
    isPackaged: false,
    getPath: () => userData,
    getAppPath: () => userData,
    getVersion: () => "1",
    once() {},
    setAsDefaultProtocolClient() {},
  } as unknown as App);

test("an HQ that is up before the keychain is open costs neither the old sign-in nor a new one", async () => {
  await writeToken("earlier");
  keychain.isLocked = true;
  const back = start();
  expect(await given.storage.getItem(KEY)).toBeNull();
  await given.storage.setItem(KEY, "nobody");
  expect(await back.keychainOpened(false)).toBe(false);
  keychain.isLocked = false;
  expect(await back.keychainOpened(false)).toBe(true);
  expect(await given.storage.getItem(KEY)).toBe("earlier");
  expect(await back.keychainOpened(true)).toBe(false);
  expect(await storedToken()).toBe("earlier");

  keychain.isLocked = true;
  const anew = start();
  await given.storage.setItem(KEY, "new");
  await anew.keychainOpened(true);
  expect(await storedToken()).toBe("earlier");
  keychain.isLocked = false;
  await anew.keychainOpened(true);
  expect(await storedToken()).toBe("new");

  await given.storage.removeItem(KEY);
  await anew.keychainOpened(true);
  expect(await storedToken()).toBeUndefined();
});

test("a token file that can't be read for a moment signs nobody out", async () => {
  await mkdir(path);
  start();
  await expect(given.storage.getItem(KEY)).rejects.toThrow("EISDIR");
  await rm(path, { recursive: true });
  await writeToken("earlier");
  expect(await given.storage.getItem(KEY)).toBe("earlier");
});
