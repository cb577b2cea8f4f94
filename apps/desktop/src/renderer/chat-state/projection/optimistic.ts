import type { MobileImage, QuestionCardAnswers } from "../../../shared/chat-frames.ts";
import type { ConversationMessage, UserContent } from "../../../shared/conversations.ts";
import type { SendIntent } from "../chat-store/state.ts";
import { withoutEntry } from "./hot-map.ts";
import { type ConversationProjection, optimisticMessageId, UNPLACED_ORDINAL } from "./model.ts";
import { messageEntry, withoutMessage } from "./timeline.ts";

/** What the user sent, with only the parts that it has. */
export const userContent = (
  text: string,
  images?: readonly MobileImage[],
  questionAnswers?: QuestionCardAnswers,
): UserContent => ({
  type: "user",
  text,
  ...(images?.length && { images }),
  ...(questionAnswers && { questionAnswers }),
});

/** Shows what the user sends before the HQ has answered; once, however often it goes out. */
export function withOptimisticMessage(
  projection: ConversationProjection,
  { turnId, text, images, questionAnswers, submittedAt }: SendIntent,
): ConversationProjection {
  return append(withoutOptimisticMessage(projection, turnId), {
    id: optimisticMessageId(turnId),
    conversationId: projection.conversation.id,
    turnId,
    runId: turnId,
    segmentIndex: 0,
    deliveryKind: "normal",
    ordinal: UNPLACED_ORDINAL,
    role: "user",
    status: "accepted",
    content: userContent(text, images, questionAnswers),
    createdAt: submittedAt,
    updatedAt: submittedAt,
  });
}

export function withoutOptimisticMessage(
  projection: ConversationProjection,
  turnId: string,
): ConversationProjection {
  const id = optimisticMessageId(turnId);
  if (!projection.messages.has(id)) return projection;
  return {
    ...projection,
    messages: withoutEntry(projection.messages, id),
    timeline: withoutMessage(projection.timeline, id),
  };
}

/** A message on its way stays on screen when the conversation is read again in the meantime. */
export function keepOptimisticMessages(
  previous: ConversationProjection,
  next: ConversationProjection,
  isOnItsWay: (turnId: string) => boolean,
): ConversationProjection {
  return [...previous.messages.values()]
    .filter(({ id, runId }) => id === optimisticMessageId(runId) && isOnItsWay(runId))
    .filter(({ runId }) => !next.identityBridges.userMessageIdByRunId.has(runId))
    .reduce(append, next);
}

const append = (
  projection: ConversationProjection,
  message: ConversationMessage,
): ConversationProjection => ({
  ...projection,
  messages: new Map(projection.messages).set(message.id, message),
  timeline: [...projection.timeline, messageEntry(message.id)],
});
