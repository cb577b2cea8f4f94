import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { onMessage, sendMessage } from "./control/lines.ts";
import type { Operations } from "./control/operations.ts";
import { socketPath } from "./socket-path.ts";

export type Control = {
  [Name in keyof Operations]: (
    ...args: Parameters<Operations[Name]>
  ) => Promise<Awaited<ReturnType<Operations[Name]>>>;
} & { disconnect(): void };

interface Answer {
  id: number;
  value?: unknown;
  error?: string;
}

const START_TIMEOUT_MS = 30_000;

/** Connects to the control socket of an application, which may still be starting. */
export async function connectControl(path: string, timeoutMs = START_TIMEOUT_MS): Promise<Control> {
  const socket = await openSocket(socketPath(path), AbortSignal.timeout(timeoutMs));
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;

  onMessage(socket, ({ id, value, error }: Answer) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (error === undefined) call?.resolve(value);
    else call?.reject(new Error(error));
  });
  socket.on("close", () => {
    for (const call of waiting.values()) call.reject(new Error("The application has ended"));
    waiting.clear();
  });

  const call = (operation: string, args: unknown[]) => {
    if (socket.destroyed) return Promise.reject(new Error("The application has ended"));
    const answer = Promise.withResolvers<unknown>();
    const id = ++lastId;
    waiting.set(id, answer);
    sendMessage(socket, { id, operation, args });
    return answer.promise;
  };
  return new Proxy({} as Control, {
    get: (_, name: string) => {
      // A proxy that answers "then" would be taken for a promise.
      if (name === "then") return undefined;
      if (name === "disconnect") return () => socket.destroy();
      return (...args: unknown[]) => call(name, args);
    },
  });
}

async function openSocket(path: string, timeout: AbortSignal): Promise<Socket> {
  const socket = connect(path);
  try {
    await once(socket, "connect");
    return socket;
  } catch (error) {
    if (timeout.aborted) throw error;
    await sleep(50);
    return openSocket(path, timeout);
  }
}
