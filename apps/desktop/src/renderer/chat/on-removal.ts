import { initialChatState } from "../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";

/** Lets go of what the page keeps for a conversation once that is gone for good. */
export function onRemoval(forget: (key: ConversationKey) => void): void {
  useChatStore.subscribe(({ projections }, before) => {
    // Another HQ's chats begin without any.
    if (projections === before.projections || projections === initialChatState.projections) return;
    // Nothing but its removal takes a conversation's projection away.
    for (const key of Object.keys(before.projections)) {
      if (!(key in projections)) forget(key);
    }
  });
}
