// Answers each message with the application's key in Base64, or with null when the keychain can't
// be had. It is a thread of its own, since opening an entry waits until the keychain has answered.
import { randomBytes } from "node:crypto";
import { workerData as applicationName, parentPort } from "node:worker_threads";
import { Entry } from "@napi-rs/keyring";

const KEY_LENGTH = 32;

/** It stays open: GNOME's keychain may crash when a client comes and goes quickly. */
let entry: Entry | undefined;

parentPort?.on("message", () => {
  try {
    parentPort?.postMessage(readOrMakeKey());
  } catch {
    parentPort?.postMessage(null);
  }
});

function readOrMakeKey(): string {
  // Without the Secret Service the keyring would fall back to a store that forgets at a restart.
  const options = { linux: { store: "secret-service" } } as const;
  entry ??= new Entry(`${applicationName} Safe Storage`, applicationName, options);
  const known = entry.getPassword();
  if (known) return known;
  const fresh = randomBytes(KEY_LENGTH).toString("base64");
  entry.setPassword(fresh);
  return fresh;
}
