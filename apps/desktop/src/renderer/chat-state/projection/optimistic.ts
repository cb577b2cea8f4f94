import type { ConversationMessage } from "../../../shared/conversations.ts";
import type { SendIntent } from "../chat-store/state.ts";
import { type ConversationProjection, optimisticMessageId, UNPLACED_ORDINAL } from "./model.ts";
import { withMessage } from "./replies.ts";
import { messageEntry, withoutMessage } from "./timeline.ts";

/** The user's message as it stands before the HQ has answered. */
export const optimisticMessage = (
  { conversation }: ConversationProjection,
  { turnId, text, images, questionAnswers, submittedAt }: SendIntent,
): ConversationMessage => ({
  id: optimisticMessageId(turnId),
  conversationId: conversation.id,
  turnId,
  runId: turnId,
  segmentIndex: 0,
  deliveryKind: "normal",
  ordinal: UNPLACED_ORDINAL,
  role: "user",
  status: "accepted",
  content: {
    type: "user",
    text,
    ...(images?.length && { images }),
    ...(questionAnswers && { questionAnswers }),
  },
  createdAt: submittedAt,
  updatedAt: submittedAt,
});

/** Shows what the user sends; once, however often it goes out. */
export const withOptimisticMessage = (
  projection: ConversationProjection,
  intent: SendIntent,
): ConversationProjection =>
  append(
    withoutOptimisticMessage(projection, intent.turnId),
    optimisticMessage(projection, intent),
  );

export function withoutOptimisticMessage(
  projection: ConversationProjection,
  turnId: string,
): ConversationProjection {
  const id = optimisticMessageId(turnId);
  if (!projection.messages.has(id)) return projection;
  const messages = new Map(projection.messages);
  messages.delete(id);
  return { ...projection, messages, timeline: withoutMessage(projection.timeline, id) };
}

/** A message on its way stays on screen when the conversation is read again in the meantime. */
export function keepOptimisticMessages(
  previous: ConversationProjection,
  next: ConversationProjection,
  isOnItsWay: (turnId: string) => boolean,
): ConversationProjection {
  return [...previous.messages.values()]
    .filter(({ id, runId }) => id === optimisticMessageId(runId) && isOnItsWay(runId))
    .reduce(append, next);
}

const append = (
  projection: ConversationProjection,
  message: ConversationMessage,
): ConversationProjection => ({
  ...withMessage(projection, message),
  timeline: [...projection.timeline, messageEntry(message.id)],
});
