import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { onHqSwitch } from "../../hq-state/hq-store.ts";
import { onRemoval } from "../on-removal.ts";
import { createDraft, type DraftStore } from "./draft.ts";

/** The message box also shows while no conversation is selected. */
export const NO_CONVERSATION: ConversationKey = "gateway:no-conversation";

const drafts = new Map<ConversationKey, DraftStore>();

/** What the user is writing in a conversation; it outlives the screen. */
export function draftFor(key: ConversationKey): DraftStore {
  const known = drafts.get(key);
  if (known) return known;
  const draft = createDraft();
  drafts.set(key, draft);
  return draft;
}

onRemoval((key) => drafts.delete(key));
onHqSwitch(() => drafts.clear());
