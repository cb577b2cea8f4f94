import { createRequire } from "node:module";
import { type MessagePort, Worker } from "node:worker_threads";
import type { Entry } from "@napi-rs/keyring";
import { errorMessage } from "../../lib/error-message.ts";

type Operation =
  { readonly kind: "get" | "delete" } | { readonly kind: "set"; readonly password: string };
type Request = Operation & { readonly service: string; readonly account: string };
type Answer = { readonly text: string | null } | { readonly failure: string };

/** The module gives the keychain two seconds, and a busy computer may need more. */
const NO_REPLY = "Did not receive a reply";

/**
 * A secret in the keychain of a Linux desktop. There the native module opens a connection for each
 * entry, and holds up its thread until the keychain has answered. So the entries live in a thread
 * of their own, and stay open: GNOME's keychain may crash when a client comes and goes quickly.
 */
export function secretServiceEntry(service: string, account: string) {
  /** How long to wait is up to the caller. */
  const call = async (operation: Operation, signal: AbortSignal) => {
    while (true) {
      try {
        return await askThread({ ...operation, service, account });
      } catch (error) {
        if (!errorMessage(error).includes(NO_REPLY)) throw error;
      }
      signal.throwIfAborted();
    }
  };
  return {
    getPassword: (signal: AbortSignal) => call({ kind: "get" }, signal),
    setPassword: (password: string, signal: AbortSignal) => call({ kind: "set", password }, signal),
    deletePassword: (signal: AbortSignal) => call({ kind: "delete" }, signal),
  };
}

let thread: ReturnType<typeof startThread> | undefined;

async function askThread(request: Request): Promise<string | null> {
  thread ??= startThread();
  const answer = await thread(request);
  if ("failure" in answer) throw new Error(answer.failure);
  return answer.text;
}

function startThread(): (request: Request) => Promise<Answer> {
  const keyring = createRequire(import.meta.url).resolve("@napi-rs/keyring");
  const worker = new Worker(
    `const { parentPort, workerData } = require("node:worker_threads");
    (${serveEntries})(parentPort, require(workerData.keyring).Entry, workerData.noReply);`,
    { eval: true, workerData: { keyring, noReply: NO_REPLY } },
  );
  // It answers in the order in which it was asked.
  const waiting: ((answer: Answer) => void)[] = [];
  let broken: Answer | undefined;
  worker.on("message", (answer: Answer) => waiting.shift()?.(answer));
  worker.on("error", (error) => {
    broken = { failure: errorMessage(error) };
    for (const answer of waiting.splice(0)) answer(broken);
  });
  worker.unref();
  return async (request) =>
    broken ??
    new Promise((resolve) => {
      waiting.push(resolve);
      worker.postMessage(request);
    });
}

/** Goes to the thread as source text, and refers to nothing outside itself. */
function serveEntries(port: MessagePort, NativeEntry: typeof Entry, noReply: string): void {
  const entries = new Map<string, Entry>();
  const run = (entry: Entry, request: Request) => {
    if (request.kind === "get") return entry.getPassword();
    if (request.kind === "set") entry.setPassword(request.password);
    else entry.deletePassword();
    return null;
  };
  const answer = (request: Request): string | null => {
    const { service, account } = request;
    const name = `${service} ${account}`;
    const kept = entries.get(name);
    // Without a Secret Service the module would fall back to a store that forgets at reboot.
    const entry = kept ?? new NativeEntry(service, account, { linux: { store: "secret-service" } });
    entries.set(name, entry);
    try {
      return run(entry, request);
    } catch (error) {
      // A keychain that was started anew doesn't know the sessions of the one before.
      const isStale = `${error}`.includes("DBus error") && !`${error}`.includes(noReply);
      if (!kept || !isStale) throw error;
      entries.delete(name);
      return answer(request);
    }
  };
  port.on("message", (request: Request) => {
    try {
      port.postMessage({ text: answer(request) } satisfies Answer);
    } catch (error) {
      port.postMessage({ failure: (error as Error).message } satisfies Answer);
    }
  });
}
