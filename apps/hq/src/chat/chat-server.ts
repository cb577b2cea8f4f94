import { createServer, type Server } from "node:http";
import { type WebSocket, WebSocketServer } from "ws";
import type {
  CommandRejectedFrame,
  MobileClientFrame,
  MobileServerFrame,
  SubscribeConversationFrame,
} from "../../../desktop/src/shared/chat-frames.ts";
import { isRecord } from "../../../desktop/src/shared/records.ts";
import type { Runner } from "../agent/runner.ts";
import { Failure } from "../failure.ts";
import { sameSecret } from "../http/same-secret.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { Commands } from "./commands.ts";
import type { ConversationLog } from "./conversation-log.ts";

const AUTHORIZATION_FAILED = 4401;
const PROTOCOL_ERROR = 1002;
const GOING_AWAY = 1001;

export interface ChatServer {
  readonly http: Server;
  closeConversation(conversationId: string, code: number, reason: string): void;
  close(): void;
}

export function createChatServer(dependencies: {
  readonly token: string;
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly commands: Commands;
  readonly runner: Runner;
}): ChatServer {
  const { token, store, log, commands, runner } = dependencies;
  const http = createServer((_request, response) => response.writeHead(404).end());
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 256 * 1024 * 1024 });
  const subscriptions = new Map<WebSocket, { conversationId: string; end: () => void }>();

  http.on("upgrade", (request, socket, head) => {
    const url = new URL(request.url ?? "/", "http://hq");
    if (url.pathname !== "/ws/chat") return socket.destroy();
    sockets.handleUpgrade(request, socket, head, (client) => {
      // A refused upgrade would look like a lost connection: the client learns the reason only
      // from a close code.
      if (sameSecret(url.searchParams.get("token") ?? "", token)) serve(client);
      else client.close(AUTHORIZATION_FAILED, "unauthorized");
    });
  });

  const serve = (client: WebSocket) => {
    let greeted = false;
    const send = (frame: MobileServerFrame) => client.send(JSON.stringify(frame));
    client.on("error", () => undefined);
    client.on("close", () => subscriptions.get(client)?.end());
    client.on("message", (data) => {
      const frame = readFrame(String(data));
      if (!frame || greeted === (frame.type === "hello")) {
        client.close(PROTOCOL_ERROR, "invalid_frame");
      } else if (frame.type === "hello") {
        greeted = true;
        if (frame.contractVersion === 1) send({ type: "hello_ack", contractVersion: 1 });
        else client.close(PROTOCOL_ERROR, "unsupported_contract");
      } else {
        receive(client, send, frame);
      }
    });
  };

  const receive = (
    client: WebSocket,
    send: (frame: MobileServerFrame) => void,
    frame: Exclude<MobileClientFrame, { type: "hello" }>,
  ) => {
    try {
      switch (frame.type) {
        case "subscribe_conversation":
          return subscribe(client, send, frame);
        case "cancel":
          return void runner.stop(frame.id);
        case "cancel_step":
          return runner.stopStep(frame.id);
        case "answer":
          return runner.answer(frame.id, frame.questionId, frame.answer);
        case "message":
        case "enqueue_input":
        case "edit_follow_up":
        case "remove_follow_up":
        case "resume_follow_ups": {
          const repeated = commands.run(frame);
          if (repeated) send(repeated);
          return;
        }
        default:
          return;
      }
    } catch (error) {
      if (!(error instanceof Failure)) console.error("[chat]", error);
      send(rejection(frame, error));
    }
  };

  const subscribe = (
    client: WebSocket,
    send: (frame: MobileServerFrame) => void,
    { id, conversationId, sinceSeq }: SubscribeConversationFrame,
  ) => {
    const summary = store.summary(conversationId);
    if (!summary) throw new Failure("not_found", "The conversation was not found.");
    const oldest = store.firstFrameSeq(conversationId) ?? summary.lastSeq + 1;
    if (sinceSeq > summary.lastSeq || sinceSeq < oldest - 1) {
      throw new Failure("unavailable", "These updates are gone. Read the conversation again.", {
        retryable: true,
      });
    }
    subscriptions.get(client)?.end();
    // The client checks this number: it is its own, not the newest.
    send({ type: "conversation_subscribed", id, conversationId, throughSeq: sinceSeq });
    store.framesAfter(conversationId, sinceSeq).forEach(send);
    const unfollow = log.follow(conversationId, send);
    const end = () => {
      unfollow();
      subscriptions.delete(client);
    };
    subscriptions.set(client, { conversationId, end });
  };

  return {
    http,
    closeConversation(conversationId, code, reason) {
      for (const [client, subscription] of subscriptions) {
        if (subscription.conversationId === conversationId) client.close(code, reason);
      }
    },
    close() {
      for (const client of sockets.clients) client.close(GOING_AWAY);
      http.close();
    },
  };
}

function readFrame(text: string): MobileClientFrame | undefined {
  try {
    const frame: unknown = JSON.parse(text);
    if (isRecord(frame) && typeof frame.type === "string")
      return frame as unknown as MobileClientFrame;
  } catch {
    // Not a frame.
  }
  return undefined;
}

function rejection(
  frame: Exclude<MobileClientFrame, { type: "hello" }>,
  error: unknown,
): CommandRejectedFrame {
  const failure =
    error instanceof Failure ? error : new Failure("unavailable", "The HQ could not do this now.");
  return {
    type: "command_rejected",
    id: frame.id,
    ...failure.record,
    ...("conversationId" in frame ? { conversationId: frame.conversationId } : {}),
  };
}
