import type { ConversationSummary } from "../../../shared/conversations.ts";
import { conversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";

export const UnreadDot = () => (
  <span className="block size-1.5 shrink-0 rounded-full bg-ink">
    <span className="sr-only">Unread</span>
  </span>
);

export const useHasUnread = (chats: readonly ConversationSummary[]): boolean =>
  useChatStore(({ unreadConversations }) =>
    chats.some(
      (chat) => chat.status !== "archived" && unreadConversations.has(conversationKey(chat)),
    ),
  );
