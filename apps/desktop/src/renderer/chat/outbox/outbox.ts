import type { DeliveryBehavior } from "../../../shared/chat-commands.ts";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import { summaryOf } from "../../chat-state/chat-store/summaries.ts";
import { isComing, seenChatKey } from "../../chat-state/coming-chat.ts";
import {
  type ConversationKey,
  conversationOfDrafts,
  draftOwner,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import {
  draftedFields,
  draftKey,
  keepDraft,
  ownersOf,
  PICTURES,
  readDraft,
} from "../../drafts/drafts.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { withoutKey } from "../../lib/without.ts";
import type { DeliveryChoicePrompt } from "../composer/delivery-choice.ts";

/** A message from when the user sends it until the HQ has taken it. */
export interface OutgoingMessage {
  readonly id: string;
  readonly text: string;
  readonly images: readonly MobileImage[];
  readonly sentAt: number;
  /** How it reaches the running reply, if one does. */
  readonly delivery: DeliveryBehavior;
  /** The reply that was on show when the user sent it. It joins no other. */
  readonly aimedAt: string | null;
  /** What left while it waited. It also joins a reply that one of those began, or the next would overtake it. */
  readonly behind?: readonly string[];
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

/** The reply that the user sees running in this moment. */
export const replyOnShow = (key: ConversationKey): string | null =>
  summaryOf(useChatStore.getState(), key)?.activeTurnId ?? null;

export const useOutgoing = (key: ConversationKey): Messages =>
  useOutbox((outbox) => outbox[key] ?? NONE);

type NewMessage = Pick<OutgoingMessage, "text" | "images"> & Partial<OutgoingMessage>;

export function addOutgoing(key: ConversationKey, ...messages: readonly NewMessage[]): void {
  const added = messages.map((message) => ({
    id: crypto.randomUUID(),
    sentAt: Date.now(),
    delivery: "auto" as const,
    aimedAt: replyOnShow(key),
    ...message,
  }));
  for (const { id, images } of added) keepPictures(key, id, images);
  write(key, [...outgoing(key), ...added]);
}

/** Where a message waits, unless it is over. One for a chat that is still made moves on to that. */
const keyOf = (id: string): ConversationKey | undefined =>
  Object.keys(useOutbox.getState()).find((key) => outgoing(key).some((one) => one.id === id));

/** Of a message that is over by then nothing changes. */
export function changeOutgoing(id: string, change: Partial<OutgoingMessage>): void {
  const key = keyOf(id);
  if (key === undefined) return;
  if (change.images) keepPictures(key, id, change.images);
  write(
    key,
    outgoing(key).map((message) => (message.id === id ? { ...message, ...change } : message)),
  );
}

export function returnOutgoing(id: string, reason: string): void {
  const key = keyOf(id);
  if (key !== undefined) write(key, withReturned(outgoing(key), id, reason));
}

export const isBack = ({ returned }: OutgoingMessage): boolean => returned !== undefined;

/** What a chat with such a message says wherever it is listed, also once the user has been there. */
export const NOT_SENT = "Not sent yet";

export const useHoldsReturned = (key: ConversationKey): boolean =>
  useOutbox((outbox) => outbox[key]?.some(isBack) ?? false);

/** What was written behind a message counted on it, and comes back with it. It has never left. */
export const WAITED = "This message was not sent, because the one before it came back.";

function withReturned(messages: Messages, id: string, reason: string): Messages {
  const place = messages.findIndex((message) => message.id === id);
  return messages.map((message, index) => {
    if (index < place || isBack(message)) return message;
    return { ...message, returned: index === place ? reason : WAITED, question: undefined };
  });
}

export function removeOutgoing(key: ConversationKey, isOver: (one: OutgoingMessage) => boolean) {
  const over = outgoing(key).filter(isOver);
  if (over.length === 0) return;
  for (const { id } of over) keepPictures(key, id, NO_PICTURES);
  const left = over.flatMap(({ delivery, command }) =>
    delivery === "auto" && command ? command.inputId : [],
  );
  write(
    key,
    outgoing(key)
      .filter((message) => !over.includes(message))
      .map((message) => ({ ...message, behind: [...(message.behind ?? []), ...left] })),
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
const UNREAD_PICTURE =
  "Not all pictures of this message were kept. Choose Edit to add what is missing.";

const messagesKey = (key: ConversationKey) => draftKey(draftOwner(key), FIELD);

const picturesField = (id: string) => `${FIELD} ${id} ${PICTURES}`;

const picturesKey = (key: ConversationKey, id: string) =>
  draftKey(draftOwner(key), picturesField(id));

const keepPictures = (key: ConversationKey, id: string, images: readonly MobileImage[]) =>
  keepDraft(picturesKey(key, id), images.length > 0 ? images : undefined);

/** The pictures are kept apart. */
const asKept = ({ images: _, ...message }: OutgoingMessage) => message;

function write(key: ConversationKey, messages: Messages): void {
  const isEmpty = messages.length === 0;
  const known = outgoing(key).filter(isBack);
  const hasNews = messages.some((one) => isBack(one) && !known.some(({ id }) => id === one.id));
  keepDraft(messagesKey(key), isEmpty ? undefined : messages.map(asKept));
  const others = withoutKey(useOutbox.getState(), key);
  useOutbox.setState(isEmpty ? others : { ...others, [key]: messages }, true);
  if (hasNews) markUnread(key);
}

/** Nobody would look for a message that came back to a chat which isn't on show: such a chat is unread. */
function markUnread(key: ConversationKey): void {
  const state = useChatStore.getState();
  if (key === seenChatKey(state) || isComing(key)) return;
  useChatStore.setState({ unreadConversations: new Set([...state.unreadConversations, key]) });
}

/** What had not arrived by the last time. */
export function bringBackOutgoing(): void {
  const keys = ownersOf(FIELD).map(conversationOfDrafts);
  useOutbox.setState(Object.fromEntries(keys.map((key) => [key, readOutgoing(key)])), true);
}

function readOutgoing(key: ConversationKey): Messages {
  const kept = readDraft<readonly ReturnType<typeof asKept>[]>(messagesKey(key), []);
  const picturesOf = (id: string) => readDraft(picturesKey(key, id), NO_PICTURES);
  const messages = kept.map((message) => ({
    ...message,
    images: picturesOf(message.id),
    isReading: false,
    question: undefined,
  }));
  // The page ended before all pictures of a message were read and kept: it doesn't go out without them.
  const fields = draftedFields(draftOwner(key));
  const incomplete = kept.find(
    ({ id, isReading }) =>
      isReading || (fields.includes(picturesField(id)) && picturesOf(id).length === 0),
  );
  if (!incomplete) return messages;
  markUnread(key);
  return withReturned(messages, incomplete.id, UNREAD_PICTURE);
}
