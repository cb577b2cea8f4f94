import type { ChatState } from "../../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { type ComposerDraft, type DraftStore, endSending, takeSent } from "./draft.ts";

/** How a message that has left is found again in its conversation. */
export interface Trace {
  readonly id: string;
  /** Its text tells a delivered input from these older ones; null when it tells nothing. */
  readonly twins: readonly string[] | null;
}

interface SentDraft extends Pick<ComposerDraft, "text" | "images">, Trace {
  /** The page that sent it is gone: whatever this one reads of the conversation is news. */
  readonly isOfEarlierPage?: boolean;
  /** What to say from then on, should it not have arrived: nothing of a link that is back. */
  readonly failure: string | null;
}

/** Sent in another way before its arrival is known, the message could stand there twice. */
export async function holdUntilKnown(
  key: ConversationKey,
  draft: DraftStore,
  sent: SentDraft,
): Promise<void> {
  draft.setState({ isSending: true });
  // React may be drawing the message box, whose draft must not change meanwhile.
  await Promise.resolve();
  await awaitLateArrival(key, draft, sent);
  endSending(draft);
}

/**
 * An HQ that is reached anew cuts off its answer, and so does a socket that closes. Whether the
 * message has arrived shows in the conversation itself, as soon as that is read again. Resolves then;
 * should it arrive later still, it leaves the draft all the same.
 */
export function awaitLateArrival(
  key: ConversationKey,
  draft: DraftStore,
  sent: SentDraft,
): Promise<void> {
  const { failure, isOfEarlierPage } = sent;
  const decided = Promise.withResolvers<void>();
  const readsOf = (state: ChatState) => state.projectionEpochByConversation[key];
  let firstRead = isOfEarlierPage ? null : readsOf(useChatStore.getState());
  let seen: readonly unknown[] = [];
  let isDecided = false;

  const look = (state: ChatState) => {
    const projection = state.projections[key];
    const read = readsOf(state);
    const { text, sentAs } = draft.getState();
    // What is written behind it stays when it turns out to be there.
    const isAnother = sentAs !== null && sentAs.inputId !== sent.id;
    if (isAnother || !text.startsWith(sent.text)) return end();
    if (!projection) {
      // Closed long ago, or of an HQ that isn't the active one: it is read anew before it is shown.
      firstRead = null;
      return;
    }
    if (projection.timeline === seen[0] && read === seen[1]) return;
    seen = [projection.timeline, read];
    if (hasArrived(sent, projection)) {
      end();
      takeSent(draft, sent);
    } else if (read !== firstRead && !isDecided) {
      isDecided = true;
      draft.setState({ failure });
      decided.resolve();
    }
  };
  const stop = useChatStore.subscribe(look);
  const end = () => {
    stop();
    decided.resolve();
  };
  look(useChatStore.getState());
  return decided.promise;
}

const hasArrived = ({ id, text, twins }: SentDraft, projection: ConversationProjection): boolean =>
  isThere(id, projection) ||
  (twins !== null &&
    deliveredWith(text, projection.messages).some((message) => !twins.includes(message)));

/** Whether the conversation names the message. */
export const isThere = (id: string, projection: ConversationProjection | undefined): boolean =>
  projection !== undefined &&
  (projection.inputs.has(id) || projection.identityBridges.userMessageIdByRunId.has(id));

/**
 * The HQ doesn't tell which input a delivered message was. Its text does, unless another input has
 * the same.
 */
export function twinsOf(
  text: string,
  projection: ConversationProjection | undefined,
): Trace["twins"] {
  if (!projection) return null;
  const isAlone = [...projection.inputs.values()].every((input) => input.text !== text);
  return isAlone ? deliveredWith(text, projection.messages) : null;
}

const deliveredWith = (text: string, messages: ConversationProjection["messages"]): string[] =>
  [...messages.values()]
    .filter(({ deliveryKind = "normal" }) => deliveryKind !== "normal")
    .filter(({ content }) => content.type === "user" && content.text === text.trim())
    .map(({ id }) => id);
