import type { ConversationMessage } from "../../../shared/conversations.ts";
import { hasWaitedLong, MESSAGE_PATIENCE_MS } from "../../../shared/message-patience.ts";
import { failureKind, ipcErrorMessage } from "../../asking/ipc-error.ts";
import { changesSaved } from "../../chat-state/changes-saved.ts";
import {
  isBusy,
  isRefusal,
  isRevisionConflict,
  isTurnedAway,
  mobileError,
} from "../../chat-state/chat-errors.ts";
import { concerns } from "../../chat-state/chat-store/reopening.ts";
import { queuePauseNotice } from "../../chat-state/chat-store/summaries.ts";
import { isComing } from "../../chat-state/coming-chat.ts";
import {
  type ConversationKey,
  conversationOfDrafts,
  draftOwner,
  refOf,
} from "../../chat-state/conversation-keys.ts";
import { isPendingSteer } from "../../chat-state/delivery.ts";
import { firstMessageOf } from "../../chat-state/projection/messages.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { when } from "../../chat-state/when.ts";
import { draftKey, keepDraft, ownersOf, readDraft } from "../../drafts/drafts.ts";
import { api } from "../../lib/api.ts";
import { holdHq, onHqSwitch } from "../../lib/hq-store.ts";
import { readDeliveryChoice } from "../composer/delivery-choice.ts";
import {
  addOutgoing,
  bringBackOutgoing,
  changeOutgoing,
  type OutgoingMessage,
  outgoing,
  removeOutgoing,
  replyOnShow,
  returnOutgoing,
  type SentCommand,
  useOutbox,
} from "./outbox.ts";

/** What takes long is tried less often. */
const retryDelayMs = ({ sentAt }: OutgoingMessage): number =>
  Math.min(10_000, 500 + (Date.now() - sentAt) / 10);

const UNCONFIRMED = "Your HQ has not confirmed this message. You can send it again.";
const UNSENT = "This message could not be sent in time. You can send it again.";
const TOO_LATE = "The response ended before this message reached it.";
const UNSURE = "This message may have arrived. Check the chat before you send it again.";

/** One message at a time leaves a conversation, or they would overtake one another. */
const leaving = new Map<ConversationKey, { readonly id: string }>();
/** When a chat's messages last waited for the user, which is no failure however long it takes. */
const heldUntil = new Map<ConversationKey, number>();
onHqSwitch(() => {
  leaving.clear();
  heldUntil.clear();
});

let nextLook = 0;

/** Whatever held a message up, it goes as soon as that has passed. */
function look(): void {
  clearTimeout(nextLook);
  const keys = Object.keys(useOutbox.getState());
  if (keys.length > 0) nextLook = window.setTimeout(look, MESSAGE_PATIENCE_MS / 10);
  for (const key of new Set([...keys, ...leaving.keys()])) {
    letGo(key, (message) => hasArrived(key, message));
    const next = outgoing(key).find(({ returned }) => returned === undefined);
    if (next?.question && hasWaitedLong(next.sentAt)) {
      // Unanswered it would wait for the reply's end, and all behind it too.
      changeOutgoing(next.id, { delivery: "followUp", question: undefined });
      continue;
    }
    if (next?.question || isPaused(key)) heldUntil.set(key, Date.now());
    if (next && hasWaitedLong(Math.max(next.sentAt, heldUntil.get(key) ?? 0))) {
      giveBack(key, next.id, next.command ? UNCONFIRMED : UNSENT);
      continue;
    }
    if (leaving.get(key)?.id !== next?.id) {
      leaving.delete(key);
      if (next && mayLeave(key, next)) void carry(key, next);
    }
  }
}
useChatStore.subscribe(look);
useOutbox.subscribe(look);

/** After a start, a reload or a change of HQ. */
export function resumeOutbox(): void {
  bringBackOutgoing();
  for (const key of ownersOf(STEERS).map(conversationOfDrafts)) {
    for (const steer of steersIn(key)) void followSteer(key, steer);
  }
  look();
}

const isPaused = (key: ConversationKey): boolean =>
  queuePauseNotice(useChatStore.getState().projections[key]) !== null;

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
    !isReading &&
    !isStopping &&
    !isPaused(key) &&
    // Once the reply has ended there is nothing to ask any more.
    (question === undefined || activeTurnId === null)
  );
}

async function carry(key: ConversationKey, message: OutgoingMessage): Promise<void> {
  const errand = { id: message.id };
  leaving.set(key, errand);
  /** It came back, was taken back, turned out to be there, or belongs to an HQ that was left. */
  const isOver = () => leaving.get(key) !== errand;
  const { makeConversation, openConversation, closeConversation } = useChatStore.getState();
  try {
    // All that waits for the chat moves on to it.
    if (isComing(key)) {
      await makeConversation(key);
      return;
    }
    // Nobody else would ask what became of it where the user has left the chat.
    await openConversation(key, "message-box");
    await send(key, message, isOver);
    if (!isOver()) letGo(key, ({ id }) => id === message.id);
  } catch (failure) {
    if (isOver()) return;
    const refusal = isRefusal(failure) ? mobileError(failure) : null;
    const question = readDeliveryChoice(failure) ?? undefined;
    const reason = ipcErrorMessage(failure);
    if (refusal) changeOutgoing(message.id, { question, lastRefusal: reason });
    // An earlier choice didn't count.
    if (question) return changeOutgoing(message.id, { delivery: "auto" });
    // A key that the chat's own line was refused for stays wrong until the user does something about it.
    const isFinal = refusal?.retryable === false || failureKind(failure) === "hqKeyRefused";
    if (isFinal) giveBack(key, message.id, reason);
    else await new Promise((resolve) => setTimeout(resolve, retryDelayMs(message)));
    // A lost link comes back by itself, when the HQ allows that.
    await when(() => isOver() || !isLinkComing(key), useChatStore, useOutbox);
  } finally {
    if (!isOver()) leaving.delete(key);
    look();
    if (!leaving.has(key)) closeConversation(key, "message-box").catch(() => {});
  }
}

function isLinkComing(key: ConversationKey): boolean {
  const { connectionIssue: issue, subscribedConversations } = useChatStore.getState();
  const isGivenUp = issue?.retryable === false && concerns(issue, key);
  return !isComing(key) && !(key in subscribedConversations) && !isGivenUp;
}

/** Resolves once the HQ has the message, or it isn't to leave any more. */
async function send(
  key: ConversationKey,
  message: OutgoingMessage,
  isOver: () => boolean,
): Promise<void> {
  const { id, text, images, sentAt, delivery, command: earlier } = message;
  const { sendMessage, enqueueInput, invalidateConversation } = useChatStore.getState();
  const readAnew = () => invalidateConversation({ type: "changed", conversation: refOf(key) });
  // A Steer joins a reply that has begun without the change.
  if (!earlier && delivery !== "steer") await changesSaved(useChatStore.getState(), key, sentAt);
  // Who began a reply is told by its first message, which may not have been read yet.
  if (!earlier && activeTurnOf(key) && !beginningOf(key)) await readAnew();
  // What may have left is asked for with the very same command.
  let command = earlier ?? newCommand(key, message);
  // A reply may begin or end while the message is on its way: then it goes in another one.
  for (let tries = 1; !isOver(); tries += 1) {
    const { behavior, inputId, activeTurnId } = command;
    const isRepeat = command === earlier;
    changeOutgoing(id, { command, question: undefined });
    try {
      if (behavior === "send") return await sendMessage(key, { text, images }, inputId);
      return await enqueueInput(key, { ...command, behavior, text, images });
    } catch (failure) {
      // An HQ that turns everybody away hasn't looked at it.
      if (!isRefusal(failure) || isTurnedAway(failure)) throw failure;
      // Its no to a repeat tells nothing of the first one. If that has come, the chat may show it.
      if (isRepeat || isBusy(failure)) await readAnew();
      changeOutgoing(id, { command: undefined });
      if (isRepeat && behavior !== "send") giveBack(key, id, UNSURE);
      if (delivery === "steer" && isRevisionConflict(failure)) giveBack(key, id, TOO_LATE);
      const isOutdated = isRepeat || isBusy(failure) || activeTurnOf(key) !== activeTurnId;
      if (!isOutdated || tries === 3) throw failure;
      command = newCommand(key, message, isBusy(failure));
    }
  }
}

/** The HQ has taken them. It may make a steer of what was left to it. */
function letGo(key: ConversationKey, isTaken: (message: OutgoingMessage) => boolean): void {
  const taken = outgoing(key).filter(isTaken);
  removeOutgoing(key, (message) => taken.includes(message));
  for (const { command } of taken) {
    const maySteer = command?.behavior === "steer" || command?.behavior === "auto";
    if (maySteer) void followSteer(key, command.inputId);
  }
}

/** The steers that the HQ has taken and the agent has yet to hear. They outlive the page. */
const STEERS = "steers";
const steersKey = (key: ConversationKey) => draftKey(draftOwner(key), STEERS);
const steersIn = (key: ConversationKey) => readDraft<readonly string[]>(steersKey(key), []);

/** What the HQ took as a steer comes back if the reply ends before the agent has heard it. */
async function followSteer(key: ConversationKey, id: string): Promise<void> {
  const { openConversation, closeConversation } = useChatStore.getState();
  const isSameHq = holdHq();
  const others = () => steersIn(key).filter((other) => other !== id);
  const chat = () => useChatStore.getState().projections[key];
  const isWaiting = (input = chat()?.inputs.get(id)) => !chat() || (input && isPendingSteer(input));
  keepDraft(steersKey(key), [...others(), id]);
  // Also where the user has left the chat.
  await openConversation(key, `steer:${id}`).catch(() => {});
  await when(() => !isSameHq() || !isWaiting(), useChatStore);
  if (!isSameHq()) return;
  keepDraft(steersKey(key), others().length > 0 ? others() : undefined);
  const input = chat()?.inputs.get(id);
  // A chat that was read anew meanwhile holds it as a message only.
  const message = chat()?.messages.get(id);
  const content = message?.content.type === "user" ? message.content : undefined;
  const { text = "", images = [] } = input ?? content ?? {};
  const isLost = input?.state === "failed" || message?.deliveryStatus === "not_delivered";
  if (isLost) addOutgoing(key, { text, images, returned: TOO_LATE });
  closeConversation(key, `steer:${id}`).catch(() => {});
}

function newCommand(
  key: ConversationKey,
  { delivery, aimedAt, behind = [] }: OutgoingMessage,
  isBusy = false,
): SentCommand {
  const inputId = crypto.randomUUID();
  const commandId = crypto.randomUUID();
  // Whether that reply still runs, the HQ knows best.
  if (delivery === "steer" && aimedAt) {
    return { behavior: delivery, inputId, commandId, activeTurnId: aimedAt };
  }
  const activeTurnId = activeTurnOf(key);
  if (activeTurnId === null && !isBusy) {
    return { behavior: "send", inputId, commandId: inputId, activeTurnId };
  }
  // The user's words aren't meant for a run that began by itself, nor for the one after theirs, unless
  // what left before them began it.
  const isUnasked = ["routine", "wake", "agent"].includes(beginningOf(key)?.origin ?? "user");
  const begunBy = [activeTurnId, beginningOf(key)?.id];
  const isNext = Boolean(aimedAt) && ![aimedAt, ...behind].some((id) => begunBy.includes(id));
  const behavior = delivery === "auto" && (isUnasked || isNext) ? "followUp" : delivery;
  return { behavior, inputId, commandId, activeTurnId };
}

const activeTurnOf = (key: ConversationKey): string | null =>
  useChatStore.getState().projections[key]?.conversation.activeTurnId ?? null;

/** What began the reply that runs. */
const beginningOf = (key: ConversationKey): ConversationMessage | undefined =>
  firstMessageOf(useChatStore.getState().projections[key], activeTurnOf(key));

function hasArrived(key: ConversationKey, { command }: OutgoingMessage): boolean {
  const chat = useChatStore.getState().projections[key];
  if (!command || !chat) return false;
  const { inputId: id } = command;
  const { inputs, messages, conversation, firstMessageIds } = chat;
  return (
    [inputs, messages, firstMessageIds].some((ids) => ids.has(id)) ||
    conversation.activeTurnId === id
  );
}

function giveBack(key: ConversationKey, id: string, reason: string): void {
  withdraw(key, id);
  returnOutgoing(id, reason);
}

/** From now on it doesn't leave any more. It may have arrived, which the chat shows. */
function withdraw(key: ConversationKey, id: string): void {
  const command = outgoing(key).find((message) => message.id === id)?.command;
  if (command) api.chatWithdraw(command.commandId);
}

export function takeBack(key: ConversationKey, id: string): void {
  withdraw(key, id);
  removeOutgoing(key, (message) => message.id === id);
}

export function sendAgain(key: ConversationKey, messages: readonly OutgoingMessage[]): void {
  const aimedAt = replyOnShow(key);
  for (const { id, delivery, aimedAt: before } of messages) {
    // A choice for one reply says nothing of the next.
    const isOther = delivery === "steer" && aimedAt !== before;
    const now = { aimedAt, delivery: isOther ? "auto" : delivery } as const;
    changeOutgoing(id, { ...now, returned: undefined, sentAt: Date.now() });
  }
}
