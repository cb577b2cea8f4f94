import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";

export type Frame = Readonly<Record<string, unknown>> & { readonly type: string };

/** The HQ's side of one chat socket, moved by the test step by step. */
export interface ScriptedSocket {
  readonly request: IncomingMessage;
  /** The next frame that the client wrote. */
  next(): Promise<Frame>;
  send(...frames: readonly Frame[]): void;
  /** Sends anything, JSON or not. */
  sendText(text: string): void;
  /** Answers the hello and the subscription; gives the client's frame. */
  subscribe(): Promise<Frame>;
  close(code?: number, reason?: string): void;
  /** Resolves with the client's next ping, which is answered. */
  pinged(): Promise<unknown>;
  /** Reads and answers nothing from now on, as after a change of the network. */
  fallSilent(): void;
  speakAgain(): void;
  /** Resolves when the client has left. */
  readonly closed: Promise<unknown>;
}

export type ScriptedHq = Awaited<ReturnType<typeof startScriptedHq>>;

/** A chat socket server on loopback for what a sound HQ never does: gaps, strays, sudden closes. */
export async function startScriptedHq() {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  const sockets = createQueue<ScriptedSocket>();
  server.on("connection", (socket, request) => sockets.push(scripted(socket, request)));
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    endpoint: {
      chatBaseUrl: `ws://127.0.0.1:${port}`,
      chatToken: "chat token",
      headers: { "X-Orvanta-Capabilities": "cancel-step-v1" },
      capabilities: ["cancel-step-v1"],
    },
    /** The next socket that the client opens. */
    socket: sockets.next,
    close() {
      for (const client of server.clients) client.terminate();
      server.close();
    },
  };
}

function scripted(socket: WebSocket, request: IncomingMessage): ScriptedSocket {
  const frames = createQueue<Frame>();
  socket.on("message", (data) => frames.push(JSON.parse(String(data))));
  const send = (...sent: readonly Frame[]) => {
    for (const frame of sent) socket.send(JSON.stringify(frame));
  };
  return {
    request,
    next: frames.next,
    send,
    sendText: (text) => socket.send(text),
    async subscribe() {
      await frames.next();
      send({ type: "hello_ack", contractVersion: 1 });
      const frame = await frames.next();
      const { id, conversationId, sinceSeq } = frame;
      send({ type: "conversation_subscribed", id, conversationId, throughSeq: sinceSeq });
      return frame;
    },
    close: (code, reason) => (code === undefined ? socket.terminate() : socket.close(code, reason)),
    pinged: () => once(socket, "ping"),
    fallSilent: () => socket.pause(),
    speakAgain: () => socket.resume(),
    closed: once(socket, "close"),
  };
}

function createQueue<T>() {
  const values: T[] = [];
  const waiting: ((value: T) => void)[] = [];
  return {
    push(value: T) {
      const take = waiting.shift();
      if (take) take(value);
      else values.push(value);
    },
    next: (): Promise<T> =>
      values.length > 0
        ? Promise.resolve(values.shift() as T)
        : new Promise((resolve) => waiting.push(resolve)),
  };
}
