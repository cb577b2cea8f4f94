import type { DeliveryBehavior } from "../../../shared/chat-frames.ts";
import { isRefusal } from "../../chat-state/chat-errors.ts";
import {
  type ConversationKey,
  conversationRefFromKey,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { ConversationChatSupersededError, ipcErrorMessage } from "../../lib/ipc-error.ts";
import { readDeliveryChoice } from "./delivery-choice.ts";
import { type DraftStore, type Payload, type SentCommand, sendDraft, takeSent } from "./draft.ts";
import { awaitLateArrival, holdUntilKnown, isThere, type Trace, twinsOf } from "./late-arrival.ts";

/** Whoever has typed nothing for so long has stopped for now. */
const TYPING_PAUSE_MS = 700;

/**
 * Sends the draft of a conversation. The outcome stays with that, and so does the question how the
 * message reaches the running reply.
 */
export async function deliver(
  key: ConversationKey,
  draft: DraftStore,
  kind: "send" | DeliveryBehavior,
): Promise<void> {
  const conversation = conversationRefFromKey(key);
  const before = draft.getState();
  const { sentAs } = before;
  let trace: Trace = { id: sentAs?.inputId ?? "", twins: null };

  const activeTurn = () =>
    useChatStore.getState().projections[key]?.conversation.activeTurnId ?? null;
  const { openConversation, closeConversation } = useChatStore.getState();
  const letGo = () => void closeConversation(conversation, "message-box").catch(() => {});
  const send = (command: SentCommand, { text, images }: Payload): Promise<unknown> => {
    const { projections, sendMessage, enqueueInput } = useChatStore.getState();
    const { behavior, inputId: id } = command;
    trace = { id, twins: behavior === "send" ? null : twinsOf(text, projections[key]) };
    if (draft.getState().revision === before.revision) draft.setState({ sentAs: command });
    const sending =
      behavior === "send"
        ? sendMessage(conversation, text, images, id)
        : enqueueInput(conversation, { ...command, behavior, text, ...(images && { images }) });
    // On its way it needs no open chat.
    letGo();
    return sending;
  };

  const sent = await sendDraft(draft, async (payload) => {
    // The first words may be ready before a new conversation is open, and the user gone by then.
    await openConversation(conversation, "message-box");
    const projection = useChatStore.getState().projections[key];
    // The conversation may have shown, as it was opened again, that the message is there.
    if (sentAs && isThere(sentAs.inputId, projection)) return;
    if (!projection) throw new Error("This chat has not loaded yet. Try again in a moment.");
    const sendAnew = () =>
      send(newCommand(before.text, kind, activeTurn()), payload).catch(async (failure) => {
        if (readDeliveryChoice(failure)) await untilPause(draft, before.revision);
        throw failure;
      });
    if (!sentAs || !isRepeatable(sentAs, activeTurn())) return sendAnew();
    // What may have left already goes out as the very same command again, and so can't arrive
    // twice. Once the HQ has refused that, the message is free to go in any way.
    return send(sentAs, payload).catch((failure) => {
      if (isRefusal(failure)) return sendAnew();
      throw failure;
    });
  });
  letGo();
  if (sent.ok) {
    if (sent.goesOn) takeSent(draft, before);
    return;
  }
  const isRefused = isRefusal(sent.failure);
  if (isRefused) draft.setState({ sentAs: null });
  const failure = ipcErrorMessage(sent.failure) || "Unable to send this message.";
  const choice = kind === "auto" ? readDeliveryChoice(sent.failure) : null;
  if (choice) draft.setState({ choice });
  else if (isRefused) draft.setState({ failure });
  else if (sent.failure instanceof ConversationChatSupersededError) {
    await holdUntilKnown(key, draft, { ...before, ...trace, failure });
  } else {
    // The link broke. Nothing goes out before it is back, and by then the arrival is known.
    draft.setState({ failure });
    await awaitLateArrival(key, draft, { ...before, ...trace, failure: null });
  }
}

/** Nobody is asked in the middle of a word: its next letters would be taken for the answer. */
async function untilPause(draft: DraftStore, sentRevision: number): Promise<void> {
  let seen = sentRevision;
  while (draft.getState().revision !== seen) {
    seen = draft.getState().revision;
    await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS));
  }
}

const newCommand = (
  text: string,
  behavior: SentCommand["behavior"],
  activeTurnId: string | null,
): SentCommand => ({
  text,
  behavior,
  inputId: crypto.randomUUID(),
  commandId: crypto.randomUUID(),
  activeTurnId,
});

/** While a reply runs the HQ takes no ordinary message; and a steer without one has never left. */
const isRepeatable = (sentAs: SentCommand, activeTurnId: string | null): boolean =>
  sentAs.behavior === "send"
    ? activeTurnId === null
    : sentAs.behavior !== "steer" || sentAs.activeTurnId !== null;
