import { initialChatState } from "../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";

/** Lets go of what the page keeps for a conversation once that is gone for good. */
export function onRemoval(forget: (key: ConversationKey) => void): void {
  useChatStore.subscribe((state, before) => {
    // Nothing but its removal takes away that a conversation was read.
    const read = state.projectionEpochByConversation;
    const wasRead = before.projectionEpochByConversation;
    // Another HQ's chats begin without any.
    if (read === wasRead || read === initialChatState.projectionEpochByConversation) return;
    for (const key of Object.keys(wasRead)) if (!(key in read)) forget(key);
  });
}
