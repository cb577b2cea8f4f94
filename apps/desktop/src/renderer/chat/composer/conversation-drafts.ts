import type { MobileImage } from "../../../shared/chat-frames.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { isUnusedConversation, rowOf } from "../../chat-state/chat-store/summaries.ts";
import {
  type ConversationKey,
  conversationKey,
  draftOwner,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, PICTURES, readDraft } from "../../hq-state/drafts.ts";
import { holdHq } from "../../hq-state/hq-store.ts";
import { comingChatKey, nextChatWith } from "../coming-chat.ts";
import { onRemoval } from "../on-removal.ts";
import { moveOutgoing, outgoing, returnOutgoing } from "../outbox/outbox.ts";
import { type ComposerDraft, createDraft, type DraftStore, joined, rewrite } from "./draft.ts";
import { attachmentFromMobileImage, mobileImage } from "./images.ts";

/** The message box also shows while no conversation is selected. */
export const NO_CONVERSATION: ConversationKey = "gateway:no-conversation";

/** The keys under which a draft is kept. */
interface Place {
  readonly message: string;
  readonly pictures: string;
}

const drafts = new Map<string, DraftStore>();
const places = new WeakMap<DraftStore, Place>();

/** What the user is writing in a conversation; it outlives the screen. */
export function draftFor(conversation: ConversationKey): DraftStore {
  const place = placeOf(conversation);
  const known = drafts.get(place.message);
  if (known) return known;
  // An older version kept a record where something might have left.
  const text = readDraft(place.message, { text: "" }).text || readDraft(place.message, "");
  const pictures = readDraft<readonly MobileImage[]>(place.pictures, []);
  const draft = createDraft(text, pictures.map(attachmentFromMobileImage));
  draft.subscribe((now, before) => keep(draft, now, before));
  assign(draft, place);
  return draft;
}

function placeOf(conversation: ConversationKey): Place {
  const owner = draftOwner(conversation);
  return { message: draftKey(owner, "message"), pictures: draftKey(owner, PICTURES) };
}

function assign(draft: DraftStore, place: Place): void {
  drafts.set(place.message, draft);
  places.set(draft, place);
}

function keep(draft: DraftStore, now: ComposerDraft, before?: ComposerDraft): void {
  const { text, images } = now;
  const place = places.get(draft);
  // A picture may still be read when its chat is gone.
  if (!place || drafts.get(place.message) !== draft) return;
  // First, so that a message that is over leaves with them in one go.
  if (images !== before?.images) {
    keepDraft(place.pictures, images.length > 0 ? images.map(mobileImage) : undefined);
  }
  if (text !== before?.text) keepDraft(place.message, text || undefined);
}

/** What was sent goes out as soon as the HQ has made the chat, wherever the user is by then. */
useChatStore.subscribe(({ comingChat }, before) => {
  if (!comingChat || comingChat === before.comingChat) return;
  const isSameHq = holdHq();
  const coming = nextChatWith(comingChat.agentId);
  comingChat.made.then(
    (chat) => {
      if (isSameHq() && outgoing(coming).length > 0) handOver(chat);
    },
    () => {
      const [first] = isSameHq() ? outgoing(coming) : [];
      if (first) returnOutgoing(first.id, "This chat could not be started.");
    },
  );
});

// What was written before a new chat was there stands in its message box once it is shown, even if another
// chat was shown meanwhile. The draft itself goes over, with the pictures that are still being read.
useChatStore.subscribe((state, before) => {
  const { selectedConversationRef: selected } = state;
  if (!selected || selected === before.selectedConversationRef) return;
  const chat = rowOf(state, selected);
  const isAwaited = comingChatKey(before) !== comingChatKey(state);
  if (chat && isUnusedConversation(chat)) handOver(chat, isAwaited);
});

/**
 * Gives a new chat what was written before it was there. An older chat may hold words of its own, though
 * nothing was ever sent in it: it gets more only as the one that was asked for.
 */
function handOver(chat: ConversationSummary, isAwaited = false): void {
  const key = conversationKey(chat);
  const coming = nextChatWith(chat.agentId);
  moveOutgoing(coming, key);
  const [draft, own] = [draftFor(coming), draftFor(key)];
  if (isEmpty(draft)) return;
  if (isEmpty(own)) {
    assign(draft, placeOf(key));
    keep(draft, draft.getState());
  } else if (isAwaited && draft.getState().reading.length === 0) {
    rewrite(own, joined(own.getState(), draft.getState()));
  } else return;
  const { message, pictures } = placeOf(coming);
  drafts.delete(message);
  keepDraft(pictures, undefined);
  keepDraft(message, undefined);
}

function isEmpty(draft: DraftStore): boolean {
  const { text, images, reading, imageProblem } = draft.getState();
  return text === "" && images.length + reading.length === 0 && imageProblem === null;
}

onRemoval((conversation) => drafts.delete(placeOf(conversation).message));
