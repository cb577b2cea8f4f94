import { createServer } from "node:http";
import { type WebSocket, WebSocketServer } from "ws";
import { addressOf, sameSecret } from "../http/requests.ts";
import { type ChatSocket, type ChatSocketDependencies, serveChatSocket } from "./chat-socket.ts";

const AUTHORIZATION_FAILED = 4401;
const GOING_AWAY = 1001;
const MAX_FRAME_BYTES = 256 * 1024 * 1024;

export function createChatServer(token: string, dependencies: ChatSocketDependencies) {
  const http = createServer((_request, response) => response.writeHead(404).end());
  const upgrades = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });
  const sockets = new Map<WebSocket, ChatSocket>();

  http.on("upgrade", (request, connection, head) => {
    const url = addressOf(request);
    if (url.pathname !== "/ws/chat") return void connection.destroy();
    upgrades.handleUpgrade(request, connection, head, (client) => {
      // A broken frame closes its connection. Unheard, its error would end the process too.
      client.on("error", () => undefined);
      // A refused upgrade would look like a lost connection: only a close code tells the reason.
      if (!sameSecret(url.searchParams.get("token") ?? "", token)) {
        return client.close(AUTHORIZATION_FAILED, "unauthorized");
      }
      sockets.set(client, serveChatSocket(client, dependencies));
      client.on("close", () => sockets.delete(client));
    });
  });

  return {
    http,
    closeConversation(conversationId: string, code: number, reason: string): void {
      for (const socket of sockets.values()) {
        if (socket.conversationId() === conversationId) socket.close(code, reason);
      }
    },
    close(): void {
      for (const socket of sockets.values()) socket.close(GOING_AWAY, "");
      http.close();
    },
  };
}
