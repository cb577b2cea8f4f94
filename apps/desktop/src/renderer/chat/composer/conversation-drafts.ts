import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { draftKey, keepDraft, readDraft } from "../../hq-state/drafts.ts";
import { onRemoval } from "../on-removal.ts";
import { createDraft, type DraftStore } from "./draft.ts";

/** The message box also shows while no conversation is selected. */
export const NO_CONVERSATION: ConversationKey = "gateway:no-conversation";

/** Their pictures last as long as the page. */
const drafts = new Map<string, DraftStore>();

/** What the user is writing in a conversation; it outlives the screen. */
export function draftFor(conversation: ConversationKey): DraftStore {
  const key = messageKey(conversation);
  const known = drafts.get(key);
  if (known) return known;
  const draft = createDraft(readDraft(key, ""));
  draft.subscribe(({ text }) => keepDraft(key, text || undefined));
  drafts.set(key, draft);
  return draft;
}

const messageKey = (conversation: ConversationKey) => draftKey(draftOwner(conversation), "message");

onRemoval((conversation) => drafts.delete(messageKey(conversation)));
