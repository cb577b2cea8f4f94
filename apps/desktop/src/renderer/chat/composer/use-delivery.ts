import { useState } from "react";
import type { DeliveryBehavior } from "../../../shared/chat-frames.ts";
import { isRefusal } from "../../chat-state/chat-errors.ts";
import {
  type ConversationKey,
  conversationRefFromKey,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { ConversationChatSupersededError, ipcErrorMessage } from "../../lib/ipc-error.ts";
import { type DeliveryChoicePrompt, readDeliveryChoice } from "./delivery-choice.ts";
import { type DraftStore, type SentCommand, sendDraft, takeSent } from "./draft.ts";
import { awaitLateArrival, holdUntilKnown, isThere, type Trace, twinsOf } from "./late-arrival.ts";

interface Deliveries {
  /** The user is asked how the message reaches the running reply. */
  readonly choice: DeliveryChoicePrompt | null;
  readonly ask: (choice: DeliveryChoicePrompt | null) => void;
  readonly deliver: (kind: "send" | DeliveryBehavior) => Promise<void>;
}

/** Sends the draft of the conversation on show. The outcome stays with that conversation. */
export function useDelivery(key: ConversationKey, draft: DraftStore): Deliveries {
  const [choice, ask] = useState<DeliveryChoicePrompt | null>(null);

  const deliver: Deliveries["deliver"] = async (kind) => {
    const conversation = conversationRefFromKey(key);
    const before = draft.getState();
    let trace: Trace | undefined;
    const sent = await sendDraft(draft, async ({ text, images }) => {
      // The first words may be ready before a new conversation is open.
      await useChatStore.getState().openingPromiseByConversation[key];
      const { projections, sendMessage, enqueueInput } = useChatStore.getState();
      // The conversation may have shown, as it was opened again, that the message is there.
      if (before.sentAs && isThere(before.sentAs.inputId, projections[key])) return;
      const activeTurnId = projections[key]?.conversation.activeTurnId ?? null;
      const command = commandFor(kind, activeTurnId, before.sentAs);
      const { behavior, inputId: id } = command;
      trace = { id, twins: behavior === "send" ? null : twinsOf(text, projections[key]) };
      if (!projections[key])
        throw new Error("This chat has not loaded yet. Try again in a moment.");
      if (draft.getState().revision === before.revision) draft.setState({ sentAs: command });
      return behavior === "send"
        ? sendMessage(conversation, text, images, id)
        : enqueueInput(conversation, { ...command, behavior, text, ...(images && { images }) });
    });
    if (sent.ok) {
      if (sent.goesOn) takeSent(draft, before);
      return;
    }
    const isRefused = isRefusal(sent.failure);
    if (isRefused) draft.setState({ sentAs: null });
    const failure = ipcErrorMessage(sent.failure) || "Unable to send this message.";
    const asked = kind === "auto" ? readDeliveryChoice(sent.failure) : null;
    if (asked) ask(asked);
    else if (!trace || isRefused) draft.setState({ failure });
    else if (sent.failure instanceof ConversationChatSupersededError) {
      await holdUntilKnown(key, draft, { ...before, ...trace, failure });
    } else {
      // The link broke. Nothing goes out before it is back, and by then the arrival is known.
      draft.setState({ failure });
      await awaitLateArrival(key, draft, { ...before, ...trace, failure: null });
    }
  };

  return { choice, ask, deliver };
}

/** What may have left already goes out as the very same command again, and so can't arrive twice. */
function commandFor(
  behavior: SentCommand["behavior"],
  activeTurnId: string | null,
  sentAs: SentCommand | null,
): SentCommand {
  if (sentAs && isRepeat(behavior, activeTurnId, sentAs)) return sentAs;
  const [inputId, commandId] = [crypto.randomUUID(), crypto.randomUUID()];
  return { behavior, inputId, commandId, activeTurnId };
}

/** Return sends a message again in the way in which it left, as long as the HQ can take it so. */
function isRepeat(
  behavior: SentCommand["behavior"],
  activeTurnId: string | null,
  sentAs: SentCommand,
): boolean {
  if (sentAs.behavior === "send") return behavior === "send";
  if (sentAs.behavior === "steer" && sentAs.activeTurnId !== activeTurnId) return false;
  return behavior === sentAs.behavior || behavior === "send" || behavior === "auto";
}
