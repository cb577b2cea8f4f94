import type { ServerResponse } from "node:http";

const HEARTBEAT_MS = 20_000;
const PROMISED = /^(agent|mcp|swarm|accounts|conversation):/;

export type EventStream = ReturnType<typeof createEventStream>;

/**
 * Tells every listener what changed in the HQ: one event line and one data line each. A plain HQ says
 * nothing else, and not all of that.
 */
export function createEventStream(isPlain: () => boolean) {
  const listeners = new Set<ServerResponse>();
  const write = (text: string) => {
    for (const listener of listeners) listener.write(text);
  };
  const heartbeat = setInterval(() => isPlain() || write(": still here\n\n"), HEARTBEAT_MS);

  return {
    open(response: ServerResponse): void {
      response.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-cache" });
      if (isPlain()) response.flushHeaders();
      else response.write(": welcome\n\n");
      listeners.add(response);
      response.on("close", () => listeners.delete(response));
    },
    send(type: string, data: Readonly<Record<string, unknown>> = {}): void {
      if (isPlain() && !PROMISED.test(type)) return;
      write(`event: ${type}\ndata: ${JSON.stringify(data)}\n\n`);
    },
    close(): void {
      clearInterval(heartbeat);
      for (const listener of listeners) listener.end();
    },
  };
}
