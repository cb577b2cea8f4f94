import type { DeliveryBehavior, MobileImage } from "../../../shared/chat-frames.ts";
import {
  type ConversationKey,
  conversationOfDrafts,
  draftOwner,
} from "../../chat-state/conversation-keys.ts";
import { draftKey, keepDraft, ownersOf, PICTURES, readDraft } from "../../hq-state/drafts.ts";
import { createHqStore } from "../../hq-state/hq-store.ts";
import { withoutKey } from "../../lib/without.ts";
import type { DeliveryChoicePrompt } from "../composer/delivery-choice.ts";
import { onRemoval } from "../on-removal.ts";

/** A message from when the user sends it until the HQ has taken it. */
export interface OutgoingMessage {
  readonly id: string;
  readonly text: string;
  readonly images: readonly MobileImage[];
  readonly sentAt: number;
  /** How it reaches the reply that runs by then, if one does. */
  readonly delivery: DeliveryBehavior;
  /** Its pictures are still being read. */
  readonly isReading?: boolean;
  /** With which it left. As long as the HQ hasn't answered that, it may have arrived. */
  readonly command?: SentCommand | undefined;
  /** The HQ leaves it to the user how it reaches the running reply. */
  readonly question?: DeliveryChoicePrompt | undefined;
  /** What the HQ said last. It is tried again where that may help. */
  readonly lastRefusal?: string;
  /** Why it came back. It goes out again only when the user says so. */
  readonly returned?: string | undefined;
}

/** The HQ runs a repeat of a command only once. */
export interface SentCommand {
  readonly behavior: "send" | DeliveryBehavior;
  /** Of the message itself: its run's for one that was sent, its input's for one that was queued. */
  readonly inputId: string;
  readonly commandId: string;
  readonly activeTurnId: string | null;
}

type Messages = readonly OutgoingMessage[];

/** What the HQ hasn't taken yet, by conversation, in the order in which it was sent. */
export const useOutbox = createHqStore<Readonly<Record<ConversationKey, Messages>>>(() => ({}));

const NONE: Messages = [];
export const outgoing = (key: ConversationKey): Messages => useOutbox.getState()[key] ?? NONE;

export const useOutgoing = (key: ConversationKey): Messages =>
  useOutbox((outbox) => outbox[key] ?? NONE);

type NewMessage = Pick<OutgoingMessage, "text" | "images"> & Partial<OutgoingMessage>;

export function addOutgoing(key: ConversationKey, ...messages: readonly NewMessage[]): void {
  const added = messages.map((message) => ({
    id: crypto.randomUUID(),
    sentAt: Date.now(),
    delivery: "auto" as const,
    ...message,
  }));
  for (const { id, images } of added) keepPictures(key, id, images);
  write(key, [...outgoing(key), ...added]);
}

/** Of a message that is over by then nothing changes. */
export function changeOutgoing(id: string, change: Partial<OutgoingMessage>): void {
  for (const [key, messages] of Object.entries(useOutbox.getState())) {
    const place = messages.findIndex((message) => message.id === id);
    const message = messages[place];
    if (!message) continue;
    if (change.images) keepPictures(key, id, change.images);
    write(key, messages.with(place, { ...message, ...change }));
  }
}

/** What was written behind a message counted on it, and comes back with it. */
export function returnOutgoing(key: ConversationKey, id: string, reason: string): void {
  const messages = outgoing(key);
  const place = messages.findIndex((message) => message.id === id);
  const isBack = ({ returned }: OutgoingMessage, index: number) =>
    index < place || returned !== undefined;
  write(
    key,
    messages.map((message, index) =>
      isBack(message, index) ? message : { ...message, returned: reason, question: undefined },
    ),
  );
}

export function removeOutgoing(key: ConversationKey, isOver: (one: OutgoingMessage) => boolean) {
  const over = outgoing(key).filter(isOver);
  if (over.length === 0) return;
  for (const { id } of over) keepPictures(key, id, NO_PICTURES);
  write(
    key,
    outgoing(key).filter((message) => !over.includes(message)),
  );
}

export function moveOutgoing(from: ConversationKey, to: ConversationKey): void {
  const messages = outgoing(from);
  if (messages.length === 0) return;
  removeOutgoing(from, () => true);
  addOutgoing(to, ...messages);
}

const FIELD = "outbox";
const NO_PICTURES: readonly MobileImage[] = [];
const UNREAD_PICTURE = "A picture of this message was not read in time.";

const messagesKey = (key: ConversationKey) => draftKey(draftOwner(key), FIELD);

const picturesKey = (key: ConversationKey, id: string) =>
  draftKey(draftOwner(key), `${FIELD} ${id} ${PICTURES}`);

const keepPictures = (key: ConversationKey, id: string, images: readonly MobileImage[]) =>
  keepDraft(picturesKey(key, id), images.length > 0 ? images : undefined);

/** Should the page end before a picture is read, its message doesn't go without it. */
const asKept = ({ images: _, isReading, ...message }: OutgoingMessage) =>
  isReading ? { ...message, returned: UNREAD_PICTURE } : message;

function write(key: ConversationKey, messages: Messages): void {
  const isEmpty = messages.length === 0;
  keepDraft(messagesKey(key), isEmpty ? undefined : messages.map(asKept));
  const others = withoutKey(useOutbox.getState(), key);
  useOutbox.setState(isEmpty ? others : { ...others, [key]: messages }, true);
}

/** What had not arrived by the last time. */
export function bringBackOutgoing(): void {
  const kept = ownersOf(FIELD).map((owner) => {
    const key = conversationOfDrafts(owner);
    const messages = readDraft<readonly ReturnType<typeof asKept>[]>(messagesKey(key), []);
    const pictures = (id: string) => readDraft(picturesKey(key, id), NO_PICTURES);
    return [key, messages.map((message) => ({ ...message, images: pictures(message.id) }))];
  });
  useOutbox.setState(Object.fromEntries(kept), true);
}

onRemoval((key) => removeOutgoing(key, () => true));
