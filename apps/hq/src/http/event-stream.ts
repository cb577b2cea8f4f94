import type { ServerResponse } from "node:http";

const PROMISED = /^(agent|mcp|swarm|accounts|conversation):/;

export type EventStream = ReturnType<typeof createEventStream>;

/**
 * Tells every listener what changed in the HQ: one event line and one data line each. A plain HQ
 * keeps some of that to itself.
 */
export function createEventStream(isPlain: () => boolean) {
  const listeners = new Set<ServerResponse>();

  return {
    open(response: ServerResponse): void {
      response.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-cache" });
      response.flushHeaders();
      listeners.add(response);
      response.on("close", () => listeners.delete(response));
    },
    send(type: string, data: Readonly<Record<string, unknown>> = {}): void {
      if (isPlain() && !PROMISED.test(type)) return;
      const event = `event: ${type}\ndata: ${JSON.stringify(data)}\n\n`;
      for (const listener of listeners) listener.write(event);
    },
    close(): void {
      for (const listener of listeners) listener.end();
    },
  };
}
