import type { MobileImage } from "../../../shared/chat-frames.ts";
import { comingKey } from "../../chat-state/coming-chat.ts";
import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { holdsWords } from "../../chat-state/unsent.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, PICTURES, readDraft } from "../../drafts/drafts.ts";
import { onRemoval } from "../on-removal.ts";
import { moveOutgoing, outgoing, removeOutgoing, returnOutgoing } from "../outbox/outbox.ts";
import { type ComposerDraft, createDraft, type DraftStore, joined } from "./draft.ts";

/** The message box also shows while no conversation is selected. */
export const NO_CONVERSATION: ConversationKey = "no-conversation";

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
  const draft = createDraft(text, readDraft<readonly MobileImage[]>(place.pictures, []));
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
    keepDraft(place.pictures, images.length > 0 ? images : undefined);
  }
  if (text !== before?.text) keepDraft(place.message, text || undefined);
}

/**
 * A new chat gets what was written before it was there, wherever the user is by then. The draft itself goes
 * over, with the pictures that are still being read: its field stays, and an input method in it.
 */
useChatStore.subscribe(({ lastMade }, before) => {
  if (!lastMade || lastMade === before.lastMade) return;
  const key = lastMade.chat.id;
  moveOutgoing(lastMade.key, key);
  const [draft, own] = [draftFor(lastMade.key), draftFor(key)];
  if (isEmpty(draft) && !isEmpty(own)) return;
  // An older unused chat may hold words of its own.
  if (!isEmpty(own)) draft.setState(joined(own.getState(), draft.getState()));
  assign(draft, placeOf(key));
  keep(draft, draft.getState());
  const { message, pictures } = placeOf(lastMade.key);
  keepDraft(pictures, undefined);
  keepDraft(message, undefined);
});

function isEmpty(draft: DraftStore): boolean {
  const { text, images, reading, imageProblem } = draft.getState();
  return text === "" && images.length + reading.length === 0 && imageProblem === null;
}

/** A chat that others delete takes none of the user's words along: they wait for the agent's next one. */
onRemoval(({ key, chat, isOwn }) => {
  if (chat && !isOwn && holdsWords(key)) {
    const next = comingKey(chat.agentId, crypto.randomUUID());
    const [first] = outgoing(key);
    if (first) returnOutgoing(first.id, "Its chat was deleted elsewhere.");
    moveOutgoing(key, next);
    const { text, images } = draftFor(key).getState();
    draftFor(next).setState({ text, images });
  }
  removeOutgoing(key, () => true);
  drafts.delete(placeOf(key).message);
});
