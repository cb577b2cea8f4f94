import { bridge } from "../../../shared/bridge-contract.ts";
import { type ConversationRef, EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import { createGatewayEventStreamManager, type GatewayEventStreamManager } from "./event-stream.ts";

/** Follows the active HQ's events and tells the page, which reads again what changed. */
export function createHqEvents(deps: {
  getEndpoint(): Promise<GatewayEndpoint | null>;
  push: PushToPage;
  /** Takes a deleted conversation out of what is cached. */
  forgetConversation(id: string): Promise<void>;
}): GatewayEventStreamManager {
  return createGatewayEventStreamManager({
    getEndpoint: deps.getEndpoint,

    async onEvent(type, data) {
      deps.push(bridge.onGatewayEvent, type, data);
      const conversation = conversationOf(type, data);
      if (!conversation) return;
      const isDeleted = type === "conversation:deleted";
      if (isDeleted) await deps.forgetConversation(conversation.id);
      deps.push(bridge.onChatConversationInvalidated, {
        type: isDeleted ? "deleted" : "changed",
        conversation,
      });
    },

    onOpened(isLate) {
      deps.push(bridge.onGatewayEventsOpened);
      // While a start still waits for the stream, the conversations are read afterwards anyway.
      if (!isLate) return;
      deps.push(bridge.onChatConversationInvalidated, {
        type: "resynced",
        conversation: EVERY_CONVERSATION,
      });
    },
  });
}

function conversationOf(type: string, data: string): ConversationRef | undefined {
  if (type !== "conversation:changed" && type !== "conversation:deleted") return undefined;
  const event = parseJson(data);
  return isRecord(event) && typeof event.conversationId === "string"
    ? { id: event.conversationId, origin: "gateway" }
    : undefined;
}
