import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type EventName = keyof Events;
export type EventOf<Name extends EventName> = Events[Name][0];

type Answer = {
  id: number;
  result?: unknown;
  error?: { message: string };
};
type Push = { method: EventName; params: unknown; sessionId?: string };
type Pending = { method: string; resolve: (value: never) => void; reject: (error: Error) => void };

/** One DevTools conversation: with the browser itself, or with one page of it. */
export interface Session {
  send<Name extends keyof Commands>(
    method: Name,
    ...params: Commands[Name]["paramsType"]
  ): Promise<Commands[Name]["returnType"]>;
  on<Name extends EventName>(method: Name, listener: (event: EventOf<Name>) => void): void;
}

export interface Connection extends Session {
  page(sessionId: string): Session;
}

/** Speaks the DevTools protocol over Chromium's debugging pipe: JSON texts, each ended by a NUL. */
export function connect(input: Writable, output: Readable): Connection {
  const pending = new Map<number, Pending>();
  const listeners = new Map<string, ((event: never) => void)[]>();
  let lastId = 0;
  let open = true;

  const receive = (message: Answer | Push) => {
    if (!("id" in message)) {
      for (const listener of listeners.get(`${message.sessionId ?? ""} ${message.method}`) ?? []) {
        try {
          listener(message.params as never);
        } catch (error) {
          // The application's own listeners run in here: theirs is an uncaught exception as any other.
          queueMicrotask(() => {
            throw error;
          });
        }
      }
      return;
    }
    const call = pending.get(message.id);
    pending.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result as never);
  };

  readMessages(output, receive);
  // The pipe breaks when Chromium ends; whoever waits for an answer hears of it through "close".
  input.on("error", () => {});
  output.on("error", () => {});
  output.on("close", () => {
    open = false;
    for (const call of pending.values()) {
      call.reject(new Error(`${call.method}: Chromium has ended`));
    }
    pending.clear();
  });

  const session = (sessionId?: string): Session => ({
    send: (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!open) return reject(new Error(`${method}: Chromium has ended`));
        const id = ++lastId;
        pending.set(id, { method, resolve, reject });
        input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      }),
    on: (method, listener) => {
      const key = `${sessionId ?? ""} ${method}`;
      listeners.set(key, [...(listeners.get(key) ?? []), listener]);
    },
  });

  return { ...session(), page: session };
}

function readMessages(output: Readable, receive: (message: Answer | Push) => void) {
  let parts: Buffer[] = [];
  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = Buffer.concat(parts).toString();
      parts = [];
      start = end + 1;
      receive(JSON.parse(text));
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
