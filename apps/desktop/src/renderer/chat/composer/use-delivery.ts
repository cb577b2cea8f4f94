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
import { type DraftStore, sendDraft, takeSent } from "./draft.ts";
import { awaitLateArrival, holdUntilKnown, type Trace, twinsOf } from "./late-arrival.ts";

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
      const id = crypto.randomUUID();
      trace = { id, twins: kind === "send" ? null : twinsOf(text, projections[key]) };
      if (draft.getState().revision === before.revision) draft.setState({ sentAs: id });
      return kind === "send"
        ? sendMessage(conversation, text, images, id)
        : enqueueInput(conversation, {
            behavior: kind,
            inputId: id,
            text,
            ...(images && { images }),
          });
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
