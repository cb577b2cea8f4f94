import type { ChatState } from "../../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import {
  type ConversationProjection,
  optimisticMessageId,
} from "../../chat-state/projection/model.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { type ComposerDraft, clearDraft, type DraftStore } from "./draft.ts";

interface SentDraft extends Pick<ComposerDraft, "revision" | "text"> {
  /** What the user had written in the conversation before. */
  readonly written: ReturnType<typeof userTexts>;
  /** What to say should it not have arrived; null when that is said already. */
  readonly failure: string | null;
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
  { revision, text, written, failure }: SentDraft,
): Promise<void> {
  const decided = Promise.withResolvers<void>();
  const readsOf = (state: ChatState) => state.projectionEpochByConversation[key];
  let firstRead: number | null | undefined = readsOf(useChatStore.getState());
  let seen: readonly unknown[] = [];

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
    const hasArrived = userTexts(projection)
      .entries()
      .some(([id, message]) => message === text.trim() && !written.has(id));
    if (hasArrived) {
      end();
      clearDraft(draft);
    } else if (read !== firstRead) {
      if (failure) draft.setState({ failure });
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

/** Everything that the HQ has of the user's words in a conversation, however they reached the agent. */
export function userTexts(
  projection: ConversationProjection | undefined,
): ReadonlyMap<string, string> {
  const texts = new Map<string, string>();
  for (const { inputId, text } of projection?.inputs.values() ?? []) texts.set(inputId, text);
  for (const { id, turnId, content } of projection?.messages.values() ?? []) {
    if (content.type === "user" && id !== optimisticMessageId(turnId)) texts.set(id, content.text);
  }
  return texts;
}
