import type { ChatState } from "../../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import {
  type ConversationProjection,
  optimisticMessageId,
} from "../../chat-state/projection/model.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { type ComposerDraft, clearDraft, type DraftStore } from "./draft.ts";

interface SentDraft extends Pick<ComposerDraft, "revision" | "text"> {
  readonly twins: readonly string[];
  /** The page that sent it is gone: whatever this one reads of the conversation is news. */
  readonly isOfEarlierPage?: boolean;
  /** What to say from then on, should it not have arrived: nothing of a link that is back. */
  readonly failure: string | null;
}

/** Sent once more before its arrival is known, the message could stand there twice. */
export async function holdUntilKnown(
  key: ConversationKey,
  draft: DraftStore,
  sent: SentDraft,
): Promise<void> {
  draft.setState({ isSending: true });
  // React may be drawing the message box, whose draft must not change meanwhile.
  await Promise.resolve();
  await awaitLateArrival(key, draft, sent);
  draft.setState({ isSending: false });
}

/**
 * Whoever goes to another chat right after sending cuts off the HQ's answer, and so does an HQ that
 * is reached anew or a socket that closes. Whether the message has arrived shows in the conversation
 * itself, as soon as that is read again. Resolves then; should it arrive later still, the draft is
 * cleared all the same.
 */
export function awaitLateArrival(
  key: ConversationKey,
  draft: DraftStore,
  { revision, text, twins, failure, isOfEarlierPage }: SentDraft,
): Promise<void> {
  const decided = Promise.withResolvers<void>();
  const readsOf = (state: ChatState) => state.projectionEpochByConversation[key];
  let firstRead = isOfEarlierPage ? null : readsOf(useChatStore.getState());
  let seen: readonly unknown[] = [];
  let isDecided = false;

  const look = (state: ChatState) => {
    const projection = state.projections[key];
    const read = readsOf(state);
    if (draft.getState().revision !== revision) return end();
    if (!projection) {
      // Another HQ is the active one. Once this one is back, its conversation is read anew.
      firstRead = null;
      return;
    }
    if (projection.timeline === seen[0] && read === seen[1]) return;
    seen = [projection.timeline, read];
    const hasArrived = messagesWith(text, projection).some((id) => !twins.includes(id));
    if (hasArrived) {
      end();
      clearDraft(draft);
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

/** The user's messages of this text that the HQ has, however they reached the agent. */
export function messagesWith(
  text: string,
  projection: ConversationProjection | undefined,
): readonly string[] {
  const wanted = text.trim();
  const inputs = [...(projection?.inputs.values() ?? [])].filter((input) => input.text === wanted);
  const messages = [...(projection?.messages.values() ?? [])].filter(
    ({ id, turnId, content }) =>
      content.type === "user" && content.text === wanted && id !== optimisticMessageId(turnId),
  );
  return [...inputs.map(({ inputId }) => inputId), ...messages.map(({ id }) => id)];
}
