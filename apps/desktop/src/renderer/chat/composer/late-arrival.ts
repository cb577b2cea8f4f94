import type { ChatState } from "../../chat-state/chat-store/state.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { clearDraft, type Draft, type DraftStore } from "./draft.ts";

/**
 * Whoever goes to another chat right after sending cuts off the HQ's answer. Whether the message has
 * arrived shows in the conversation itself, as soon as that is read again.
 */
export function awaitLateArrival(
  key: ConversationKey,
  draft: DraftStore,
  sent: Pick<Draft, "revision" | "text">,
  /** The conversation before the message was sent. */
  before: ConversationProjection | undefined,
  failure: string,
): void {
  const known = userTexts(before);
  const readsOf = (state: ChatState) => state.projectionEpochByConversation[key];
  const firstRead = readsOf(useChatStore.getState());
  let seen: readonly unknown[] = [];

  const look = (state: ChatState) => {
    const projection = state.projections[key];
    const read = readsOf(state);
    if (draft.getState().revision !== sent.revision) return stop();
    if (!projection || (projection.timeline === seen[0] && read === seen[1])) return;
    seen = [projection.timeline, read];
    const hasArrived = userTexts(projection)
      .entries()
      .some(([id, text]) => text === sent.text.trim() && !known.has(id));
    if (hasArrived) {
      stop();
      clearDraft(draft);
    } else if (read !== firstRead) draft.setState({ failure });
  };
  const stop = useChatStore.subscribe(look);
  look(useChatStore.getState());
}

/** Everything that the user has written in a conversation, however it reached the agent. */
function userTexts(projection: ConversationProjection | undefined): ReadonlyMap<string, string> {
  const texts = new Map<string, string>();
  for (const { inputId, text } of projection?.inputs.values() ?? []) texts.set(inputId, text);
  for (const { id, content } of projection?.messages.values() ?? []) {
    if (content.type === "user") texts.set(id, content.text);
  }
  return texts;
}
