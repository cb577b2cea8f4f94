import type { DeliveryBehavior } from "../../../shared/chat-frames.ts";
import { chatApi } from "../../chat-state/chat-api.ts";
import { isBusy, isRefusal } from "../../chat-state/chat-errors.ts";
import { COMMAND_PATIENCE_MS } from "../../chat-state/chat-store/queue.ts";
import {
  type ConversationKey,
  conversationKey,
  conversationRefFromKey,
} from "../../chat-state/conversation-keys.ts";
import { tellIfLeft } from "../../chat-state/tell-if-left.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { holdHq } from "../../hq-state/hq-store.ts";
import { inTime } from "../../lib/in-time.ts";
import { ConversationChatSupersededError, ipcErrorMessage } from "../../lib/ipc-error.ts";
import { TYPING_PAUSE_MS } from "../../lib/watch-typing.ts";
import { comingChatKey, handOver } from "./conversation-drafts.ts";
import { readDeliveryChoice } from "./delivery-choice.ts";
import {
  type ComposerDraft,
  type DraftStore,
  type Message,
  noteSent,
  payloadFromDraft,
  restBehind,
  type SentCommand,
  type SentMessage,
  sendDraft,
  sentAs,
  takeSent,
} from "./draft.ts";
import { arrivedOf, hasArrived, isMissing, takeOnArrival, twinsOf } from "./late-arrival.ts";

const UNANSWERED = "Your HQ has not confirmed this message yet. You can send it again.";

/** Sends the draft of a conversation; where the HQ is still making that, as soon as it is there. */
export async function deliver(
  key: ConversationKey,
  draft: DraftStore,
  kind: "send" | DeliveryBehavior,
): Promise<void> {
  const written = draft.getState();
  const state = useChatStore.getState();
  if (key !== comingChatKey(state)) return deliverTo(key, draft, kind, written);
  const isSameHq = holdHq();
  draft.setState({ isSending: true });
  // Why none could be made is told by whoever asked for it.
  const chat = await state.comingChat?.made.catch(() => null);
  draft.setState({ isSending: false });
  if (!chat || !isSameHq()) return;
  handOver(chat);
  await deliverTo(conversationKey(chat), draft, kind, written);
}

/**
 * The outcome stays with the conversation, and so does the question how the message reaches the
 * running reply.
 */
async function deliverTo(
  key: ConversationKey,
  draft: DraftStore,
  kind: "send" | DeliveryBehavior,
  written: ComposerDraft,
): Promise<void> {
  const conversation = conversationRefFromKey(key);
  const { openConversation, invalidateConversation } = useChatStore.getState();
  /** What left last: an earlier try, until this one does. */
  let { sent } = written;
  /** The earlier try, as long as it may still get there beside this one. */
  let unsure = sent;

  const send = (message: Message, command: SentCommand): Promise<unknown> => {
    const { projections, sendMessage, enqueueInput } = useChatStore.getState();
    const { behavior, inputId } = command;
    const { text, images } = payloadFromDraft(message);
    const olderTwins = behavior === "send" ? null : twinsOf(text, projections[key]);
    if (unsure?.command === command) unsure = unsure.earlier ?? null;
    sent = { text: message.text, images: message.images, command, olderTwins, earlier: unsure };
    noteSent(draft, sent);
    takeOnArrival(key, draft);
    const sending: Promise<unknown> =
      behavior === "send"
        ? sendMessage(conversation, text, images, inputId)
        : enqueueInput(conversation, { ...command, behavior, text, ...(images && { images }) });
    return confirmed(sending);
  };

  /** Whether an earlier try comes in that is still on its way; it goes out again if that takes long. */
  const arrival = (earlier: SentMessage): Promise<boolean> =>
    confirmed(chatApi.chatArrives(earlier.command.inputId)).catch(async () => {
      await send(earlier, earlier.command);
      return true;
    });

  /**
   * What the HQ lacks of a message. An earlier try may still be on its way since before the page was
   * loaded anew, or have got there since the conversation was read.
   */
  const lackingOf = async (message: Message): Promise<Message> => {
    let arrived = unsure;
    if (!arrived) return message;
    if (!(await arrival(arrived))) {
      await invalidateConversation({ type: "changed", conversation }).catch(() => {});
      arrived = arrivedOf(arrived, useChatStore.getState().projections[key]);
      if (!arrived) return message;
    }
    unsure = null;
    if (draft.getState().sent) noteSent(draft, arrived);
    takeSent(draft);
    return restBehind(arrived, message) ?? message;
  };

  /** A reply may begin elsewhere, or end, while the message is on its way: then it goes in another one. */
  const sendAs = async (behavior: typeof kind, message: Message): Promise<unknown> => {
    if (message.text === "" && message.images.length === 0) return;
    const command = newCommand(behavior, activeTurnOf(key));
    try {
      return await send(message, command);
    } catch (failure) {
      const isQuestion = readDeliveryChoice(failure) !== null;
      if (isQuestion) await untilPause(draft, written.revision);
      const hasBegun = command.behavior === "send" && isBusy(failure);
      const hasEnded = isQuestion && command.activeTurnId !== null && activeTurnOf(key) === null;
      if (!hasBegun && !hasEnded) throw failure;
      await openConversation(conversation, "message-box");
      noteSent(draft, unsure);
      return sendAs(hasBegun ? "auto" : "send", await lackingOf(message));
    }
  };

  const sendWritten = async (): Promise<unknown> => {
    // The first words may be ready before a new conversation is open, and the user gone by then.
    await openConversation(conversation, "message-box");
    const projection = useChatStore.getState().projections[key];
    if (!projection) throw new Error("This chat has not loaded yet. Try again in a moment.");
    const isThere = arrivedOf(unsure, projection) !== null;
    const command = sentAs(written);
    if (command && !isThere && isRepeatable(command, activeTurnOf(key))) {
      // What may have left already goes out as the very same command again, and so can't arrive
      // twice. Once the HQ has refused that, the message is free to go in any way.
      try {
        return await send(written, command);
      } catch (failure) {
        if (!isRefusal(failure)) throw failure;
      }
    }
    return sendAs(kind, await lackingOf(written));
  };

  const outcome = await sendDraft(draft, async () => {
    try {
      await sendWritten();
    } catch (failure) {
      // Sent in another way before its arrival is known, the message could stand there twice.
      if (!isCutOff(failure) || (await isMissing(key, draft, sent))) throw failure;
    } finally {
      // Until then it stays open wherever the user is: nobody else would ask what became of the message.
      const { closeConversation } = useChatStore.getState();
      closeConversation(conversation, "message-box").catch(() => {});
    }
  });
  // The conversation may have shown it before the news that its answer is lost.
  const isThere = sent && hasArrived(sent, useChatStore.getState().projections[key]);
  if (outcome.ok || isThere) return takeSent(draft);
  const failure = ipcErrorMessage(outcome.failure) || "Unable to send this message.";
  tellIfLeft(useChatStore.getState(), conversation, "Your message", failure);
  if (isRefusal(outcome.failure)) {
    const choice = sent?.command.behavior === "auto" ? readDeliveryChoice(outcome.failure) : null;
    draft.setState(choice ? { choice } : { failure });
    noteSent(draft, unsure);
    takeOnArrival(key, draft);
    return;
  }
  draft.setState({ failure });
  if (isCutOff(outcome.failure)) return;
  // The link broke. Nothing goes out before it is back, and by then the arrival is known.
  if (await isMissing(key, draft, sent)) draft.setState({ failure: null });
}

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** What comes later still counts. */
const confirmed = <Answer>(answer: Promise<Answer>): Promise<Answer> =>
  inTime(answer, COMMAND_PATIENCE_MS, new Error(UNANSWERED));

const isCutOff = (failure: unknown): boolean => failure instanceof ConversationChatSupersededError;

const activeTurnOf = (key: ConversationKey): string | null =>
  useChatStore.getState().projections[key]?.conversation.activeTurnId ?? null;

/** Nobody is asked in the middle of a word: its next letters would be taken for the answer. */
async function untilPause(draft: DraftStore, sentRevision: number): Promise<void> {
  let seen = sentRevision;
  while (draft.getState().revision !== seen) {
    seen = draft.getState().revision;
    await pause(TYPING_PAUSE_MS);
  }
}

/** A reply may have begun since the user pressed Return, say to what this message follows. */
const newCommand = (
  behavior: SentCommand["behavior"],
  activeTurnId: string | null,
): SentCommand => ({
  behavior: behavior === "send" && activeTurnId !== null ? "auto" : behavior,
  inputId: crypto.randomUUID(),
  commandId: crypto.randomUUID(),
  activeTurnId,
});

/** While a reply runs the HQ takes no ordinary message; and a steer without one has never left. */
const isRepeatable = (sentAs: SentCommand, activeTurnId: string | null): boolean =>
  sentAs.behavior === "send"
    ? activeTurnId === null
    : sentAs.behavior !== "steer" || sentAs.activeTurnId !== null;
