import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type EventName = keyof Events;
export type EventOf<Name extends EventName> = Events[Name][0];

export interface Command {
  method: string;
  params?: unknown;
  sessionId?: string;
}
export interface Answer {
  result?: unknown;
  error?: { message: string };
}
export interface Happening {
  method: string;
  params: unknown;
  sessionId?: string;
}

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
  /** For passing conversations on: answers and events come in the order of the browser. */
  exchange(command: Command, answer: (answer: Answer) => void): void;
  /** Hears every event of every conversation until the returned function is called. */
  overhear(listener: (happening: Happening) => void): () => void;
}

const ENDED: Answer = { error: { message: "Chromium has ended" } };

/** Speaks the DevTools protocol over Chromium's debugging pipe: JSON texts, each ended by a NUL. */
export function connect(input: Writable, output: Readable): Connection {
  const waiting = new Map<number, (answer: Answer) => void>();
  const listeners = new Set<(happening: Happening) => void>();
  let lastId = 0;
  let open = true;

  readMessages(output, (message: (Answer & { id: number }) | Happening) => {
    if ("id" in message) {
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
    } else {
      for (const listener of listeners) listener(message);
    }
  });
  // The pipe breaks when Chromium ends, and with it every open question.
  input.on("error", () => {});
  output.on("error", () => {});
  output.on("close", () => {
    open = false;
    for (const answer of waiting.values()) answer(ENDED);
    waiting.clear();
  });

  const exchange: Connection["exchange"] = (command, answer) => {
    if (!open) return answer(ENDED);
    const id = ++lastId;
    waiting.set(id, answer);
    input.write(`${JSON.stringify({ id, ...command })}\0`);
  };

  const openSession = (sessionId?: string): Session => {
    const listenersOf = new Map<string, ((event: never) => void)[]>();
    listeners.add((happening) => {
      if (happening.sessionId !== sessionId) return;
      for (const listener of listenersOf.get(happening.method) ?? []) {
        runListener(listener, happening.params);
      }
    });
    return {
      send: (method, ...[params]) =>
        new Promise((resolve, reject) => {
          exchange({ method, params, sessionId }, ({ result, error }) => {
            if (error) reject(new Error(`${method}: ${error.message}`));
            else resolve(result as never);
          });
        }),
      on: (method, listener) => {
        listenersOf.set(method, [...(listenersOf.get(method) ?? []), listener]);
      },
    };
  };

  return {
    ...openSession(),
    page: openSession,
    exchange,
    overhear(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

function runListener(listener: (event: never) => void, event: unknown) {
  try {
    listener(event as never);
  } catch (error) {
    // The application's own listeners run in here: theirs is an uncaught exception as any other.
    queueMicrotask(() => {
      throw error;
    });
  }
}

function readMessages(output: Readable, receive: (message: never) => void) {
  let parts: Buffer[] = [];
  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = Buffer.concat(parts).toString();
      parts = [];
      start = end + 1;
      receive(JSON.parse(text) as never);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
