import type { DeliveryBehavior } from "../../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import { hasWaitedLong, MESSAGE_PATIENCE_MS } from "../../../shared/message-patience.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { chatApi } from "../../chat-state/chat-api.ts";
import { isBusy, isRefusal, isTurnedAway, mobileError } from "../../chat-state/chat-errors.ts";
import { queuePauseNotice } from "../../chat-state/chat-store/summaries.ts";
import {
  type ConversationKey,
  conversationRefFromKey,
} from "../../chat-state/conversation-keys.ts";
import { UNPLACED_ORDINAL } from "../../chat-state/projection/model.ts";
import { tellIfLeft } from "../../chat-state/tell-if-left.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { onHqSwitch } from "../../hq-state/hq-store.ts";
import { agentOfComing, isComing } from "../coming-chat.ts";
import { readDeliveryChoice } from "../composer/delivery-choice.ts";
import {
  bringBackOutgoing,
  changeOutgoing,
  type OutgoingMessage,
  outgoing,
  removeOutgoing,
  returnOutgoing,
  type SentCommand,
  useOutbox,
} from "./outbox.ts";

/** What takes long is tried less often. */
const retryDelayMs = ({ sentAt }: OutgoingMessage): number =>
  Math.min(10_000, 500 + (Date.now() - sentAt) / 10);

const UNCONFIRMED = "Your HQ has not confirmed this message. You can send it again.";
const UNSENT = "This message could not go out in time. You can send it again.";

/** One message at a time leaves a conversation, or they would overtake one another. */
const leaving = new Map<ConversationKey, { readonly id: string }>();
onHqSwitch(() => leaving.clear());

/** The page ended while the HQ was still making these chats, which nobody has asked for since. */
const unmade = new Set<ConversationKey>();

let nextLook = 0;

/** Whatever held a message up, it goes as soon as that has passed. */
function look(): void {
  clearTimeout(nextLook);
  const keys = Object.keys(useOutbox.getState());
  if (keys.length > 0) nextLook = window.setTimeout(look, MESSAGE_PATIENCE_MS / 10);
  for (const key of new Set([...keys, ...leaving.keys()])) {
    removeOutgoing(key, (message) => hasArrived(key, message));
    const next = outgoing(key).find(({ returned }) => returned === undefined);
    if (next && useChatStore.getState().gatewayOnline && unmade.delete(key)) makeChat(key);
    if (next?.question && hasWaitedLong(next.sentAt)) {
      // Unanswered, it waits for the reply's end, which may take hours.
      changeOutgoing(next.id, { delivery: "followUp", question: undefined, sentAt: Date.now() });
    } else if (next && hasWaitedLong(next.sentAt)) {
      giveBack(key, next, next.command ? UNCONFIRMED : UNSENT);
    } else if (leaving.get(key)?.id !== next?.id) {
      leaving.delete(key);
      if (next && mayLeave(key, next)) void carry(key, next);
    }
  }
}
useChatStore.subscribe(look);
useOutbox.subscribe(look);

/** After a start, a reload or a change of HQ. */
export function resumeOutbox(): void {
  unmade.clear();
  bringBackOutgoing();
  for (const key of Object.keys(useOutbox.getState()).filter(isComing)) unmade.add(key);
  look();
}

function makeChat(key: ConversationKey): void {
  const { createConversation } = useChatStore.getState();
  // Its failure gives the messages back, and is told where chats are begun.
  createConversation(agentOfComing(key)).catch(() => {});
}

function mayLeave(key: ConversationKey, { question, isReading }: OutgoingMessage): boolean {
  const state = useChatStore.getState();
  const activeTurnId = activeTurnOf(key);
  const commands = Object.values(state.pendingLegacyCommandsByConversation[key] ?? {});
  // What is written after a stop is the next message, and doesn't end with the reply that is stopped.
  const isStopping = commands.some(
    ({ kind, runId }) => kind === "cancel" && runId === activeTurnId,
  );
  return (
    state.gatewayOnline &&
    !isComing(key) &&
    !isReading &&
    !isStopping &&
    queuePauseNotice(state.projections[key]) === null &&
    // Once the reply has ended there is nothing to ask any more.
    (question === undefined || activeTurnId === null)
  );
}

async function carry(key: ConversationKey, message: OutgoingMessage): Promise<void> {
  const errand = { id: message.id };
  leaving.set(key, errand);
  /** It was taken back, has turned out to be there, or belongs to an HQ that was left. */
  const isOver = () => leaving.get(key) !== errand;
  const conversation = conversationRefFromKey(key);
  const { openConversation, closeConversation } = useChatStore.getState();
  try {
    // Nobody else would ask what became of it where the user has left the chat.
    await openConversation(conversation, "message-box");
    await send(key, message, isOver);
    if (!isOver()) removeOutgoing(key, ({ id }) => id === message.id);
  } catch (failure) {
    if (isOver()) return;
    const refusal = isRefusal(failure) ? mobileError(failure) : null;
    const question = readDeliveryChoice(failure) ?? undefined;
    const reason = ipcErrorMessage(failure);
    if (refusal) changeOutgoing(message.id, { question, lastRefusal: reason });
    if (question) return;
    if (refusal && !refusal.retryable) giveBack(key, message, reason);
    else await new Promise((resolve) => setTimeout(resolve, retryDelayMs(message)));
  } finally {
    if (!isOver()) leaving.delete(key);
    look();
    if (!leaving.has(key)) closeConversation(conversation, "message-box").catch(() => {});
  }
}

/** Resolves once the HQ has the message, or the user doesn't want it to leave any more. */
async function send(
  key: ConversationKey,
  { id, text, images, delivery, command: earlier }: OutgoingMessage,
  isOver: () => boolean,
): Promise<void> {
  const conversation = conversationRefFromKey(key);
  const { sendMessage, enqueueInput, invalidateConversation } = useChatStore.getState();
  // What may have left is asked for with the very same command.
  let command = earlier ?? newCommand(key, delivery);
  // A reply may begin or end while the message is on its way: then it goes in another one.
  for (let tries = 1; !isOver(); tries += 1) {
    const { behavior, inputId, activeTurnId } = command;
    changeOutgoing(id, { command, question: undefined });
    try {
      await (behavior === "send"
        ? sendMessage(conversation, text, images, inputId)
        : enqueueInput(conversation, { ...command, behavior, text, images }));
      return;
    } catch (failure) {
      if (!hasNotCome(failure)) throw failure;
      changeOutgoing(id, { command: undefined });
      const isOutdated =
        command === earlier || isBusy(failure) || activeTurnOf(key) !== activeTurnId;
      if (!isOutdated || tries === 3) throw failure;
      if (isBusy(failure)) await invalidateConversation({ type: "changed", conversation });
      command = newCommand(key, delivery, isBusy(failure));
    }
  }
}

/** The HQ knows all commands that have come. Its no says that this one isn't among them. */
const hasNotCome = (failure: unknown): boolean => isRefusal(failure) && !isTurnedAway(failure);

function newCommand(key: ConversationKey, delivery: DeliveryBehavior, isBusy = false): SentCommand {
  const activeTurnId = activeTurnOf(key);
  const inputId = crypto.randomUUID();
  const after = Math.max(0, ...messagesOf(key).map(({ ordinal }) => ordinal));
  if (activeTurnId === null && !isBusy) {
    return { behavior: "send", inputId, commandId: inputId, activeTurnId, after };
  }
  // What was written for the user's own chat isn't meant for a run that began by itself.
  const behavior = delivery === "auto" && isUnasked(key, activeTurnId) ? "followUp" : delivery;
  return { behavior, inputId, commandId: crypto.randomUUID(), activeTurnId, after };
}

const isUnasked = (key: ConversationKey, runId: string | null): boolean =>
  messagesOf(key).some(
    ({ runId: run, origin = "user" }) =>
      run === runId && ["routine", "wake", "agent"].includes(origin),
  );

/** Those that have their place in the HQ. */
const messagesOf = (key: ConversationKey): ConversationMessage[] =>
  [...(useChatStore.getState().projections[key]?.messages.values() ?? [])].filter(
    ({ ordinal }) => ordinal !== UNPLACED_ORDINAL,
  );

const activeTurnOf = (key: ConversationKey): string | null =>
  useChatStore.getState().projections[key]?.conversation.activeTurnId ?? null;

function hasArrived(key: ConversationKey, { command, text }: OutgoingMessage): boolean {
  const chat = useChatStore.getState().projections[key];
  if (!command || !chat) return false;
  const { inputId, after, behavior } = command;
  // A delivered input has left the queue, and its message doesn't name it.
  const isDelivered = ({ content, ordinal, deliveryKind }: ConversationMessage) =>
    ordinal > after &&
    deliveryKind !== "normal" &&
    content.type === "user" &&
    content.text === text;
  return (
    chat.inputs.has(inputId) ||
    chat.identityBridges.userMessageIdByRunId.has(inputId) ||
    (behavior !== "send" && messagesOf(key).some(isDelivered))
  );
}

function giveBack(key: ConversationKey, { id }: OutgoingMessage, reason: string): void {
  withdraw(key, id);
  returnOutgoing(id, reason);
  tellIfLeft(useChatStore.getState(), conversationRefFromKey(key), "Your message", reason);
}

/** From now on it doesn't leave any more. It may have arrived, which the chat shows. */
function withdraw(key: ConversationKey, id: string): void {
  const command = outgoing(key).find((message) => message.id === id)?.command;
  if (command) chatApi.chatWithdraw(command.commandId);
}

export function takeBack(key: ConversationKey, id: string): void {
  withdraw(key, id);
  removeOutgoing(key, (message) => message.id === id);
}

/** All that came back for this reason, in its order. */
export function sendAgain(key: ConversationKey, reason: string): void {
  for (const { id, returned } of outgoing(key)) {
    if (returned === reason) changeOutgoing(id, { returned: undefined, sentAt: Date.now() });
  }
}
