import type { MobileImage } from "../../../shared/chat-frames.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import type { ChatState } from "../../chat-state/chat-store/state.ts";
import { isUnusedConversation, rowOf } from "../../chat-state/chat-store/summaries.ts";
import {
  type ConversationKey,
  conversationKey,
  draftOwner,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, PICTURES, readDraft } from "../../hq-state/drafts.ts";
import { onRemoval } from "../on-removal.ts";
import {
  addMessage,
  type ComposerDraft,
  createDraft,
  type DraftStore,
  type Message,
  type SentCommand,
  type SentMessage,
} from "./draft.ts";
import { attachmentFromMobileImage, mobileImage } from "./images.ts";
import { findSentEarlier } from "./late-arrival.ts";

/** The message box also shows while no conversation is selected. */
export const NO_CONVERSATION: ConversationKey = "gateway:no-conversation";

/** The keys under which a draft is kept. */
interface Place {
  readonly message: string;
  readonly pictures: string;
}

const drafts = new Map<string, DraftStore>();
const places = new WeakMap<DraftStore, Place>();

/** How a draft is kept of which something may have left; any other is kept as its text. */
interface KeptDraft {
  readonly text: string;
  readonly sentAs: KeptCommand | null;
}

/** An older version kept only the command: then all of the draft had left. */
interface KeptCommand extends SentCommand, Partial<Pick<SentMessage, "text" | "olderTwins">> {
  /** How many of the draft's pictures left with it. */
  readonly pictures?: number;
}

const NONE_SENT: KeptDraft = { text: "", sentAs: null };

function keptDraft({ text, images }: ComposerDraft, sent: SentMessage): KeptDraft {
  const pictures = images.filter((image) => sent.images.includes(image)).length;
  const { command, olderTwins } = sent;
  return { text, sentAs: { ...command, text: sent.text, olderTwins, pictures } };
}

function sentOf({ text, images }: Message, kept: KeptCommand): SentMessage {
  const { text: sent = text, olderTwins = null, pictures = images.length, ...command } = kept;
  return { text: sent, images: images.slice(0, pictures), command, olderTwins };
}

/** What the user is writing in a conversation; it outlives the screen. */
export function draftFor(conversation: ConversationKey): DraftStore {
  const place = placeOf(conversation);
  const known = drafts.get(place.message);
  if (known) return known;
  const kept = readDraft(place.message, NONE_SENT);
  const text = kept.text || readDraft(place.message, "");
  const pictures = readDraft<readonly MobileImage[]>(place.pictures, []);
  const draft = createDraft(text, pictures.map(attachmentFromMobileImage));
  if (kept.sentAs) {
    draft.setState({ sent: sentOf(draft.getState(), kept.sentAs) });
    void findSentEarlier(conversation, draft);
  }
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
  const { text, images, sent } = now;
  const place = places.get(draft);
  // A picture may still be read when its chat is gone.
  if (!place || drafts.get(place.message) !== draft) return;
  // First, so that a message that is over leaves with them in one go.
  if (images !== before?.images) {
    keepDraft(place.pictures, images.length > 0 ? images.map(mobileImage) : undefined);
  }
  if (text === before?.text && sent === before.sent) return;
  keepDraft(place.message, sent ? keptDraft(now, sent) : text || undefined);
}

const nextChatWith = (agentId: string): ConversationKey => `gateway:next-with-${agentId}`;

/** A new chat was asked for, and the HQ is still making it: what is typed now is meant for that one. */
export const comingChatKey = ({
  comingChat,
  mainChatSelectionGeneration,
}: ChatState): ConversationKey | null =>
  comingChat?.reservation === mainChatSelectionGeneration ? nextChatWith(comingChat.agentId) : null;

// It is there when that chat is shown, also to whoever has looked at another one meanwhile. The draft
// itself goes over, with the pictures that are still being read and what is said of them.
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
export function handOver(chat: ConversationSummary, isAwaited = false): void {
  const key = conversationKey(chat);
  const coming = nextChatWith(chat.agentId);
  const [draft, own] = [draftFor(coming), draftFor(key)];
  const { isSending, reading } = draft.getState();
  if (isEmpty(draft)) return;
  if (isEmpty(own)) {
    assign(draft, placeOf(key));
    keep(draft, draft.getState());
  } else if (isAwaited && !isSending && reading === 0) addMessage(own, draft.getState());
  else return;
  const { message, pictures } = placeOf(coming);
  drafts.delete(message);
  keepDraft(pictures, undefined);
  keepDraft(message, undefined);
}

function isEmpty(draft: DraftStore): boolean {
  const { text, images, reading, imageProblem } = draft.getState();
  return text === "" && images.length + reading === 0 && imageProblem === null;
}

onRemoval((conversation) => drafts.delete(placeOf(conversation).message));
