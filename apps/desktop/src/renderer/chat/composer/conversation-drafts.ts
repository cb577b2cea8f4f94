import type { MobileImage } from "../../../shared/chat-frames.ts";
import type { ChatState } from "../../chat-state/chat-store/state.ts";
import {
  type ConversationKey,
  conversationKey,
  draftOwner,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, readDraft } from "../../hq-state/drafts.ts";
import { onRemoval } from "../on-removal.ts";
import { type ComposerDraft, createDraft, type DraftStore } from "./draft.ts";
import { attachmentFromMobileImage, mobileImage } from "./images.ts";
import { holdUntilKnown } from "./late-arrival.ts";

/** The message box also shows while no conversation is selected, or the new one is on its way. */
export const NO_CONVERSATION: ConversationKey = "gateway:no-conversation";

/** Until they are sent, their pictures last as long as the page. */
const drafts = new Map<string, DraftStore>();
/** Where each is kept. */
const keys = new WeakMap<DraftStore, string>();

interface SentDraft extends Pick<ComposerDraft, "text" | "sentAs"> {
  readonly images: readonly MobileImage[];
}

/** A message that had left when its page ended; one that is only being written is kept as its text. */
const NONE_SENT: SentDraft = { text: "", sentAs: null, images: [] };

/** What the user is writing in a conversation; it outlives the screen. */
export function draftFor(conversation: ConversationKey): DraftStore {
  const key = messageKey(conversation);
  const known = drafts.get(key);
  if (known) return known;
  const sent = readDraft(key, NONE_SENT);
  const draft = createDraft(
    sent.text || readDraft(key, ""),
    sent.images.map(attachmentFromMobileImage),
  );
  draft.setState({ sentAs: sent.sentAs });
  draft.subscribe(({ text, sentAs, images }, before) => {
    const key = keys.get(draft);
    if (!key || (text === before.text && sentAs === before.sentAs)) return;
    if (sentAs) keepDraft(key, { text, sentAs, images: images.map(mobileImage) }, true);
    else keepDraft(key, text || undefined);
  });
  drafts.set(key, draft);
  keys.set(draft, key);
  if (sent.sentAs) {
    void holdUntilKnown(conversation, draft, {
      ...draft.getState(),
      id: sent.sentAs.inputId,
      twins: null,
      failure: null,
      isOfEarlierPage: true,
    });
  }
  return draft;
}

const messageKey = (conversation: ConversationKey) => draftKey(draftOwner(conversation), "message");

/** A new chat was asked for, and the HQ is still making it: what is typed now is meant for that one. */
export const isChatComing = ({ comingChat, mainChatSelectionGeneration }: ChatState): boolean =>
  comingChat === mainChatSelectionGeneration;

// The draft itself goes over, with the pictures that are still being read and what is said of them.
useChatStore.subscribe((state, before) => {
  const { selectedConversationRef: selected } = state;
  if (!selected || selected === before.selectedConversationRef || !isChatComing(before)) return;
  const draft = draftFor(NO_CONVERSATION);
  const [oldKey, newKey] = [messageKey(NO_CONVERSATION), messageKey(conversationKey(selected))];
  drafts.delete(oldKey);
  keepDraft(oldKey, undefined);
  drafts.set(newKey, draft);
  keys.set(draft, newKey);
  keepDraft(newKey, draft.getState().text || undefined);
});

onRemoval((conversation) => drafts.delete(messageKey(conversation)));
