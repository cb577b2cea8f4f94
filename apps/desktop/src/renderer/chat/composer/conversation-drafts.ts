import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { createDraft, type DraftStore } from "./draft.ts";

const drafts = new Map<ConversationKey, DraftStore>();

/** What the user is writing in a conversation; it outlives the screen. */
export function draftFor(key: ConversationKey): DraftStore {
  const known = drafts.get(key);
  if (known) return known;
  const draft = createDraft();
  drafts.set(key, draft);
  return draft;
}

// Only a conversation that is gone loses its projection.
useChatStore.subscribe(({ projections }, before) => {
  if (projections === before.projections) return;
  for (const key of drafts.keys()) {
    if (key in before.projections && !(key in projections)) drafts.delete(key);
  }
});
