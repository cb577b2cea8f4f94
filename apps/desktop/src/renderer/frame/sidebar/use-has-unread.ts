import type { ConversationSummary } from "../../../shared/conversations.ts";
import { isPutAway } from "../../chat-state/chats-by-agent.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";

export const useHasUnread = (chats: readonly ConversationSummary[]): boolean =>
  useChatStore(({ unreadConversations }) =>
    chats.some((chat) => !isPutAway(chat) && unreadConversations.has(chat.id)),
  );
