import type { ConversationRef } from "../../shared/conversations.ts";
import { summaryOf } from "../chat-state/chat-store/summaries.ts";
import { conversationKey, keyOrNull } from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";

/** Why a message was refused stands in its chat. Whoever has left that would take it for sent. */
export function tellIfLeft(chat: ConversationRef, reason: string): void {
  const state = useChatStore.getState();
  const { mainChatSurfaceActive, selectedConversationRef } = state;
  const shown = mainChatSurfaceActive ? keyOrNull(selectedConversationRef) : null;
  const title = summaryOf(state, chat)?.title;
  if (shown === conversationKey(chat) || title === undefined) return;
  useUndoToastStore.getState().show(`Your message in “${title}” could not be sent: ${reason}`);
}
