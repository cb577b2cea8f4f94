import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { Worker } from "node:worker_threads";
import type { SafeStorage } from "electron";
import { beforeExit } from "./app.ts";
import { application } from "./application.ts";
import { commandLine } from "./command-line.ts";
import { startKeyThread } from "./storage-key-thread.ts";

const CIPHER = "aes-256-gcm";
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;
const LAST_CALL_MS = 500;

/** Without a word of the application, Electron uses the keychains of these alone. */
const KNOWN_DESKTOPS = /Cinnamon|Deepin|GNOME|KDE|Pantheon|UKUI|Unity|XFCE/i;

let thread: Worker | undefined;
let key: Promise<Buffer> | undefined;

/** Encrypts with a key that lies in the desktop's keychain, as Electron does. */
export const safeStorage = {
  isAsyncEncryptionAvailable: () =>
    readKey().then(
      () => true,
      () => false,
    ),
  async encryptStringAsync(text) {
    const nonce = randomBytes(NONCE_LENGTH);
    const cipher = createCipheriv(CIPHER, await readKey(), nonce);
    const data = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), data]);
  },
  async decryptStringAsync(encrypted) {
    const nonce = encrypted.subarray(0, NONCE_LENGTH);
    const tag = encrypted.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH);
    const decipher = createDecipheriv(CIPHER, await readKey(), nonce).setAuthTag(tag);
    const data = encrypted.subarray(NONCE_LENGTH + TAG_LENGTH);
    const result = Buffer.concat([decipher.update(data), decipher.final()]).toString("utf8");
    return { result, shouldReEncrypt: false };
  },
} satisfies Partial<SafeStorage>;

// A process ends only after its threads, and this one may wait for a user who is asked to unlock.
beforeExit(async () => {
  const answered = Promise.allSettled([key]);
  if (await Promise.race([answered, sleep(LAST_CALL_MS)])) return;
  process.on("exit", () => process.kill(process.pid, "SIGKILL"));
});

function readKey(): Promise<Buffer> {
  key ??= loadKey().catch((error: unknown) => {
    key = undefined;
    throw error;
  });
  return key;
}

async function loadKey(): Promise<Buffer> {
  const isKnown = KNOWN_DESKTOPS.test(process.env.XDG_CURRENT_DESKTOP ?? "");
  if (!isKnown && !commandLine.hasSwitch("password-store")) {
    throw new Error("This desktop isn't known to have a keychain");
  }
  thread ??= startKeyThread(application.name);
  thread.postMessage("key");
  const [text] = await once(thread, "message");
  if (text === null) throw new Error("The keychain can't be reached");
  return Buffer.from(text, "base64");
}
