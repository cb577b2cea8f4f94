import { createRequire } from "node:module";
import { type MessagePort, Worker } from "node:worker_threads";
import type { Entry } from "@napi-rs/keyring";

/**
 * Answers each message with the application's key in Base64, or with null when the keychain can't
 * be had. It is a thread of its own, since opening an entry waits until the keychain has answered.
 */
export function startKeyThread(applicationName: string): Worker {
  const keyring = createRequire(import.meta.url).resolve("@napi-rs/keyring");
  // From a file, the thread would first have to load a compiler for the types.
  return new Worker(
    `const { parentPort, workerData } = require("node:worker_threads");
    (${serveKey})(parentPort, () => require(workerData.keyring).Entry, workerData.applicationName);`,
    { eval: true, workerData: { keyring, applicationName } },
  );
}

/** Goes to the thread as source text, and refers to nothing outside itself. */
function serveKey(port: MessagePort, loadEntry: () => typeof Entry, applicationName: string): void {
  const KEY_LENGTH = 32;
  /** It stays open: GNOME's keychain may crash when a client comes and goes quickly. */
  let entry: Entry | undefined;

  const readOrMakeKey = (): string => {
    // Without the Secret Service the keyring would fall back to a store that forgets at a restart.
    const options = { linux: { store: "secret-service" } } as const;
    entry ??= new (loadEntry())(`${applicationName} Safe Storage`, applicationName, options);
    const known = entry.getPassword();
    if (known) return known;
    const fresh = Buffer.from(crypto.getRandomValues(new Uint8Array(KEY_LENGTH))).toString(
      "base64",
    );
    entry.setPassword(fresh);
    return fresh;
  };

  port.on("message", () => {
    try {
      port.postMessage(readOrMakeKey());
    } catch {
      // A keychain that was started anew doesn't know the sessions of the one before.
      entry = undefined;
      port.postMessage(null);
    }
  });
}
