import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import type { Connection } from "./connection.ts";

/**
 * Lets other DevTools clients in, at an address that nobody can guess: who reaches the page can do
 * whatever the user can, and a port is open to every account of the computer.
 */
export async function openDevToolsDoor(connection: Connection): Promise<string> {
  const path = `/${randomUUID()}`;
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0, path, maxPayload: 2 ** 28 });
  server.on("connection", (client) => {
    passOn(connection, client).catch(() => client.close());
  });
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return `ws://127.0.0.1:${port}${path}`;
}

/** Each client talks to the browser in a conversation of its own, and hears only its own pages. */
async function passOn(connection: Connection, client: WebSocket) {
  const early: string[] = [];
  client.on("message", (text) => early.push(`${text}`));
  const { sessionId: own } = await connection.send("Target.attachToBrowserTarget");
  const sessions = new Set([own]);
  const outside = (sessionId?: string) => (sessionId === own ? undefined : sessionId);
  const tell = (message: object) => client.send(JSON.stringify(message));

  const stop = connection.overhear(({ method, params, sessionId }) => {
    if (!sessionId || !sessions.has(sessionId)) return;
    if (method === "Target.attachedToTarget") {
      sessions.add((params as { sessionId: string }).sessionId);
    }
    tell({ method, params, sessionId: outside(sessionId) });
  });
  const pass = (text: string) => {
    const { id, method, params, sessionId = own } = JSON.parse(text);
    connection.exchange({ method, params, sessionId }, ({ result, error }) => {
      tell({ id, result, error, sessionId: outside(sessionId) });
    });
  };
  client.removeAllListeners("message").on("message", (text) => pass(`${text}`));
  for (const text of early) pass(text);

  client.on("close", () => {
    stop();
    connection.send("Target.detachFromTarget", { sessionId: own }).catch(() => {});
  });
}
