import type { ConversationRef } from "../../shared/conversations.ts";
import { useChatStore } from "./use-chat-store.ts";

/** The store keeps and shows why a chat could not be opened. */
export const showChat = (chat: ConversationRef): void =>
  void useChatStore
    .getState()
    .selectConversation(chat)
    .catch(() => {});
