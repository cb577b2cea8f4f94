import type { ConversationKey } from "./conversation-keys.ts";
import { useChatStore } from "./use-chat-store.ts";

/** The store keeps and shows why a chat could not be opened. */
export const showChat = (chat: ConversationKey): void =>
  void useChatStore
    .getState()
    .selectConversation(chat)
    .catch(() => {});
