import { summaryOf } from "../chat-state/chat-store/summaries.ts";
import {
  type ConversationKey,
  conversationRefFromKey,
  keyOrNull,
} from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";

/** Why a message didn't go out, for whoever has left its chat and takes it for sent. */
export function tellIfLeft(key: ConversationKey, reason: string): void {
  const state = useChatStore.getState();
  const isOnShow = state.mainChatSurfaceActive && keyOrNull(state.selectedConversationRef) === key;
  const chat = summaryOf(state, conversationRefFromKey(key));
  if (isOnShow || !chat) return;
  useUndoToastStore.getState().show(`Your message in “${chat.title}”: ${reason}`);
}
