import type { MobileImage } from "../../../shared/chat-frames.ts";
import type { ChatState } from "../../chat-state/chat-store/state.ts";
import { isUnusedConversation } from "../../chat-state/chat-store/summaries.ts";
import {
  type ConversationKey,
  conversationKey,
  draftOwner,
  sameConversation,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, readDraft } from "../../hq-state/drafts.ts";
import { onRemoval } from "../on-removal.ts";
import { type ComposerDraft, createDraft, type DraftStore } from "./draft.ts";
import { attachmentFromMobileImage, mobileImage } from "./images.ts";
import { holdUntilKnown } from "./late-arrival.ts";

/** The message box also shows while no conversation is selected. */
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

const nextChatWith = (agentId: string): ConversationKey => `gateway:next-with-${agentId}`;

/** A new chat was asked for, and the HQ is still making it: what is typed now is meant for that one. */
export const comingChatKey = ({
  comingChat,
  mainChatSelectionGeneration,
}: ChatState): ConversationKey | null =>
  comingChat?.reservation === mainChatSelectionGeneration ? nextChatWith(comingChat.agentId) : null;

// It is there when that chat is shown, also to whoever has looked at another one meanwhile. The draft
// itself goes over, with the pictures that are still being read and what is said of them.
useChatStore.subscribe(({ selectedConversationRef: selected, conversations }, before) => {
  if (!selected || selected === before.selectedConversationRef) return;
  const chat = conversations.find((summary) => sameConversation(summary, selected));
  if (!chat || !isUnusedConversation(chat)) return;
  const coming = nextChatWith(chat.agentId);
  const draft = draftFor(coming);
  // An older chat may hold words of its own, though nothing was ever sent in it.
  if (isEmpty(draft) || !isEmpty(draftFor(conversationKey(selected)))) return;
  const [oldKey, newKey] = [messageKey(coming), messageKey(conversationKey(selected))];
  drafts.delete(oldKey);
  keepDraft(oldKey, undefined);
  drafts.set(newKey, draft);
  keys.set(draft, newKey);
  keepDraft(newKey, draft.getState().text || undefined);
});

function isEmpty(draft: DraftStore): boolean {
  const { text, images, reading, imageProblem } = draft.getState();
  return text === "" && images.length + reading === 0 && imageProblem === null;
}

onRemoval((conversation) => drafts.delete(messageKey(conversation)));
