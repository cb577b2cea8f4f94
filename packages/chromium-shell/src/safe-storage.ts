import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";
import type { SafeStorage } from "electron";
import { application } from "./application.ts";

const CIPHER = "aes-256-gcm";
const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

let key: Buffer | undefined;

/** Encrypts with a key that lies in the desktop's keychain, as Electron does. */
export const safeStorage = {
  isEncryptionAvailable() {
    try {
      return readKey().length > 0;
    } catch {
      return false;
    }
  },
  encryptString(text) {
    const nonce = randomBytes(NONCE_LENGTH);
    const cipher = createCipheriv(CIPHER, readKey(), nonce);
    const data = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), data]);
  },
  decryptString(encrypted) {
    const nonce = encrypted.subarray(0, NONCE_LENGTH);
    const tag = encrypted.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH);
    const decipher = createDecipheriv(CIPHER, readKey(), nonce).setAuthTag(tag);
    const data = encrypted.subarray(NONCE_LENGTH + TAG_LENGTH);
    return Buffer.concat([decipher.update(data), decipher.final()]).toString("utf8");
  },
} satisfies Partial<SafeStorage>;

function readKey() {
  key ??= loadKey();
  return key;
}

function loadKey() {
  // Without the Secret Service the keyring would fall back to a store that forgets at a restart.
  const options = { linux: { store: "secret-service" } } as const;
  const entry = new Entry(`${application.name} Safe Storage`, application.name, options);
  const known = entry.getPassword();
  if (known) return Buffer.from(known, "base64");
  const fresh = randomBytes(KEY_LENGTH);
  entry.setPassword(fresh.toString("base64"));
  return fresh;
}
