import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { ChatState } from "../../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { type DraftStore, type OlderTwins, type SentMessage, takeSent } from "./draft.ts";

/**
 * An HQ that is reached anew cuts off its answer, and so does a socket that closes. Whatever becomes of
 * that: as soon as the conversation shows what a draft has sent, it leaves the draft.
 */
export function takeOnArrival(key: ConversationKey, draft: DraftStore): void {
  const { sent } = draft.getState();
  let seen: ConversationProjection | undefined;
  const look = ({ projections }: ChatState) => {
    if (!sent || draft.getState().sent !== sent) return stop();
    const projection = projections[key];
    if (projection === seen) return;
    seen = projection;
    if (hasArrived(sent, projection)) takeSent(draft);
  };
  const stop = useChatStore.subscribe(look);
  look(useChatStore.getState());
}

/**
 * Whether the HQ still lacks what a draft has sent, or was about to, once the conversation has been read
 * anew. Nobody asks any more when the draft begins with something else.
 */
export async function isMissing(
  key: ConversationKey,
  draft: DraftStore,
  sent: SentMessage | null,
  lastReading: number | null = readingOf(key),
): Promise<boolean> {
  const isOver = () => draft.getState().sent !== sent;
  const { promise, resolve } = Promise.withResolvers<void>();
  let last = lastReading;
  const look = () => {
    // Closed long ago, or of an HQ that isn't the active one: it is read anew before it is shown.
    if (!useChatStore.getState().projections[key]) last = null;
    else if (readingOf(key) !== last) resolve();
    if (isOver()) resolve();
  };
  const stops = [useChatStore.subscribe(look), draft.subscribe(look)];
  look();
  await promise;
  for (const stop of stops) stop();
  return !isOver();
}

const readingOf = (key: ConversationKey): number =>
  useChatStore.getState().projectionEpochByConversation[key] ?? 0;

/** Of a message that had left when its page ended, whatever this one reads of the conversation is news. */
export async function findSentEarlier(key: ConversationKey, draft: DraftStore): Promise<void> {
  draft.setState({ isSending: true });
  // React may be drawing the message box, whose draft must not change meanwhile.
  await Promise.resolve();
  takeOnArrival(key, draft);
  await isMissing(key, draft, draft.getState().sent, null);
  draft.setState({ isSending: false });
}

/** A message that has arrived, or an earlier try of it. */
export function arrivedOf(
  sent: SentMessage | null,
  projection: ConversationProjection | undefined,
): SentMessage | null {
  if (!sent || hasArrived(sent, projection)) return sent;
  return arrivedOf(sent.earlier ?? null, projection);
}

export const hasArrived = (
  { command: { inputId }, text, olderTwins }: SentMessage,
  projection: ConversationProjection | undefined,
): boolean =>
  projection !== undefined &&
  (projection.inputs.has(inputId) ||
    projection.identityBridges.userMessageIdByRunId.has(inputId) ||
    (olderTwins !== null && isAmongNewTwins(text, olderTwins, projection)));

/**
 * The HQ doesn't tell which input a delivered message was. Its text does: there is one more with it
 * than older inputs can have become.
 */
function isAmongNewTwins(
  text: string,
  older: OlderTwins,
  { inputs, messages }: ConversationProjection,
): boolean {
  const isOut = (inputId: string) => !isWaiting(inputs.get(inputId));
  const added = deliveredWith(text, messages).filter((id) => !older.messages.includes(id));
  return added.length > older.inputs.filter(isOut).length;
}

export function twinsOf(
  text: string,
  projection: ConversationProjection | undefined,
): OlderTwins | null {
  if (!projection) return null;
  const inputs = [...projection.inputs.values()].filter((input) => input.text === text.trim());
  return {
    messages: [
      ...deliveredWith(text, projection.messages),
      ...inputs.flatMap(({ userMessageId = [] }) => userMessageId),
    ],
    inputs: inputs.filter(isWaiting).map(({ inputId }) => inputId),
  };
}

const isWaiting = (input: PendingInput | undefined): boolean =>
  input?.state === "queued" || input?.state === "delivering";

const deliveredWith = (text: string, messages: ConversationProjection["messages"]): string[] =>
  [...messages.values()]
    .filter(({ deliveryKind = "normal" }) => deliveryKind !== "normal")
    .filter(({ content }) => content.type === "user" && content.text === text.trim())
    .map(({ id }) => id);
