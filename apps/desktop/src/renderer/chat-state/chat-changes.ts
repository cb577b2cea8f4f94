import type { ConversationSummary } from "../../shared/conversations.ts";
import { useChatStore } from "./use-chat-store.ts";

/** A chat whose row the HQ has changed; one that left the list has no new row. */
export interface ChatChange {
  readonly before: ConversationSummary | undefined;
  readonly now: ConversationSummary | undefined;
}

/**
 * Tells which chats have changed; a page that nobody sees is told when it is seen again. All that the
 * first list of a start holds is news as well, which matters only to some.
 */
export function onChatChanges(
  listener: (changes: readonly ChatChange[], isFirstList: boolean) => void,
): () => void {
  let { conversations: seen, conversationListGeneration: lists } = useChatStore.getState();

  const look = () => {
    const { conversations, conversationListGeneration } = useChatStore.getState();
    const isFirstList = lists === 0 && conversationListGeneration > 0;
    if (document.hidden || conversations === seen) return;
    lists = conversationListGeneration;
    const before = new Map(seen.map((chat) => [chat.id, chat]));
    const now = new Map(conversations.map((chat) => [chat.id, chat]));
    seen = conversations;
    const changes = [...new Set([...before.keys(), ...now.keys()])]
      .map((id) => ({ before: before.get(id), now: now.get(id) }))
      .filter((change) => change.before?.updatedAt !== change.now?.updatedAt);
    if (changes.length > 0) listener(changes, isFirstList);
  };

  const unsubscribe = useChatStore.subscribe(look);
  document.addEventListener("visibilitychange", look);
  return () => {
    unsubscribe();
    document.removeEventListener("visibilitychange", look);
  };
}
