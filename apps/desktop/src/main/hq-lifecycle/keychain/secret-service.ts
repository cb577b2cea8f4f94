import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { setTimeout as sleep } from "node:timers/promises";
import { type MessagePort, Worker } from "node:worker_threads";
import type { Entry } from "@napi-rs/keyring";
import { errorMessage } from "../../lib/error-message.ts";
import { runTool } from "../../lib/system-tool.ts";
import { quietDelay } from "../../lib/timers.ts";

type Operation =
  { readonly kind: "get" | "delete" } | { readonly kind: "set"; readonly password: string };
type Request = Operation & { readonly service: string; readonly account: string };
type Answer = { readonly text: string | null } | { readonly failure: string };

const BUS = "org.freedesktop.DBus";
const KEYCHAIN = "org.freedesktop.secrets";

/** The module gives the keychain two seconds, and a busy computer may need more. */
const NO_REPLY = "Did not receive a reply";
const CRASHED = "disconnected from message bus without replying";
const STAYS_LOCKED = "Couldn't access platform storage: the keychain stays locked";
/** The account that is written for nothing but to open the keychain. */
const OPENER = "keychain-opener";
/** As long may it take until the desktop has started another keychain in the place of one that crashed. */
const COMEBACK_MS = 5000;
/** An answer that takes longer waits for the user. */
const QUESTION_MS = 1000;
/** So long may a call that has begun hold up the end of the application. */
const LAST_CALL_MS = 1000;

/**
 * A secret in the keychain of a Linux desktop. There the native module opens a connection for each
 * entry, and holds up its thread until the keychain has answered. So the entries live in a thread
 * of their own, and stay open: GNOME's keychain may crash when a client comes and goes quickly.
 */
export function secretServiceEntry(service: string, account: string) {
  /** How long to wait is up to the caller. */
  const call = async (operation: Operation, signal: AbortSignal) => {
    let lostAt: number | undefined;
    while (true) {
      try {
        const text = await askThread({ ...operation, service, account });
        isThere = true;
        return text;
      } catch (error) {
        const problem = errorMessage(error);
        if (!problem.includes(NO_REPLY)) {
          lostAt ??= performance.now();
          if (!mayComeBack(problem, lostAt)) throw error;
          await sleep(100);
        }
      }
      signal.throwIfAborted();
    }
  };
  return {
    async getPassword(signal: AbortSignal, wasStored?: boolean) {
      // Otherwise the time that its start takes would count too.
      if (!isThere) await isOpen();
      const askedAt = performance.now();
      const text = await call({ kind: "get" }, signal);
      if (text !== null) return text;
      // KeePassXC finds nothing while it is locked. Others do search, and a new one is locked at first.
      const hasAsked = performance.now() - askedAt > QUESTION_MS;
      if (!(wasStored || hasAsked) || (await isOpen())) return text;
      if (hasAsked) throw new Error(STAYS_LOCKED);
      // A write opens it, or asks for that. What a search doesn't find then is lost.
      await secretServiceEntry(service, OPENER).setPassword("open", signal);
      return call({ kind: "get" }, signal);
    },
    setPassword: (password: string, signal: AbortSignal) => call({ kind: "set", password }, signal),
    deletePassword: (signal: AbortSignal) => call({ kind: "delete" }, signal),
  };
}

/** Whether this desktop has a keychain, as far as is known. */
let isThere = false;

/** A keychain that has crashed does. Where there never was one, nobody waits for it. */
function mayComeBack(problem: string, lostAt: number): boolean {
  if (!problem.includes("DBus error")) return false;
  if (problem.includes(CRASHED)) isThere = true;
  if (performance.now() - lostAt > COMEBACK_MS) isThere = false;
  return isThere;
}

let thread: ReturnType<typeof startThread> | undefined;

async function askThread(request: Request): Promise<string | null> {
  thread ??= startThread();
  const asked = thread;
  const answered = new AbortController();
  const answer = await Promise.race([asked.ask(request), endWhileAsking(answered.signal)]);
  answered.abort();
  if (answer === "ended") {
    // The thread hangs for good, with all that it was asked since.
    if (thread === asked) thread = undefined;
    const failure = `DBus error: ${CRASHED}`;
    asked.fail(failure);
    throw new Error(failure);
  }
  if ("failure" in answer) throw new Error(answer.failure);
  return answer.text;
}

/** A keychain that ends while it asks the user never answers, and only its process tells. */
async function endWhileAsking(answered: AbortSignal): Promise<"ended"> {
  await quietDelay(QUESTION_MS, answered);
  const folder = answered.aborted ? "" : `/proc/${await keychainProcessId()}`;
  // From within a sandbox it may not be seen at all.
  const isSeen = existsSync(folder);
  while (!answered.aborted && (!isSeen || existsSync(folder))) await quietDelay(1000, answered);
  return "ended";
}

async function keychainProcessId(): Promise<string | undefined> {
  const question = [`${BUS}.GetConnectionUnixProcessID`, `string:${KEYCHAIN}`];
  return /\d+$/.exec(await askBus(BUS, "/", question))?.[0];
}

/** One whose user has closed it, as KeePassXC's can, isn't even locked. */
async function isOpen(): Promise<boolean> {
  const path = "/org/freedesktop/secrets/aliases/default";
  const property = ["string:org.freedesktop.Secret.Collection", "string:Locked"];
  const answer = await askBus(KEYCHAIN, path, [`${BUS}.Properties.Get`, ...property]);
  return answer.endsWith("false");
}

/** Nothing when nobody answers. */
async function askBus(program: string, path: string, question: readonly string[]) {
  const how = ["--session", "--print-reply=literal", `--dest=${program}`, path];
  return (await runTool("dbus-send", [...how, ...question]).catch(() => "")).trim();
}

function startThread() {
  const keyring = createRequire(import.meta.url).resolve("@napi-rs/keyring");
  const asking = new Int32Array(new SharedArrayBuffer(4));
  const worker = new Worker(
    `const { parentPort, workerData } = require("node:worker_threads");
    const { keyring, noReply, asking } = workerData;
    (${serveEntries})(parentPort, require(keyring).Entry, noReply, asking);`,
    { eval: true, workerData: { keyring, noReply: NO_REPLY, asking } },
  );
  // A process ends only after its threads, and this one may wait for a user who is asked to unlock.
  process.on("exit", () => {
    if (Atomics.wait(asking, 0, 1, LAST_CALL_MS) === "timed-out")
      process.kill(process.pid, "SIGKILL");
  });
  // It answers in the order in which it was asked.
  const waiting: ((answer: Answer) => void)[] = [];
  let broken: Answer | undefined;
  worker.on("message", (answer: Answer) => waiting.shift()?.(answer));
  const fail = (failure: string) => {
    broken = { failure };
    for (const answer of waiting.splice(0)) answer(broken);
  };
  worker.on("error", (error) => fail(errorMessage(error)));
  worker.unref();
  return {
    ask: async (request: Request): Promise<Answer> =>
      broken ??
      new Promise((resolve) => {
        waiting.push(resolve);
        worker.postMessage(request);
      }),
    /** All that it has yet to answer. */
    fail,
  };
}

/** Goes to the thread as source text, and refers to nothing outside itself. */
function serveEntries(
  port: MessagePort,
  NativeEntry: typeof Entry,
  noReply: string,
  asking: Int32Array,
): void {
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
    // Without a Secret Service the module would fall back to a store that forgets at reboot.
    const options = { linux: { store: "secret-service" } } as const;
    const entry = entries.get(name) ?? new NativeEntry(service, account, options);
    entries.set(name, entry);
    try {
      return run(entry, request);
    } catch (error) {
      // A keychain that was started anew doesn't know the sessions of the one before.
      const isStale = `${error}`.includes("DBus error") && !`${error}`.includes(noReply);
      if (isStale) entries.delete(name);
      throw error;
    }
  };
  port.on("message", (request: Request) => {
    Atomics.store(asking, 0, 1);
    try {
      port.postMessage({ text: answer(request) } satisfies Answer);
    } catch (error) {
      port.postMessage({ failure: (error as Error).message } satisfies Answer);
    }
    Atomics.store(asking, 0, 0);
    Atomics.notify(asking, 0);
  });
}
