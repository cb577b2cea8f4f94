import type { ConversationMessage } from "../../../shared/conversations.ts";
import type { SentMessage } from "../../chat-state/chat-store/state.ts";
import { firstMessageOf, messagesInOrder } from "../../chat-state/projection/messages.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { isReply } from "../../chat-state/projection/replies.ts";

export type RetryableMessage = SentMessage & Required<Pick<SentMessage, "retryOf">>;

/**
 * The message that began the conversation's last run, if that is over and the user wrote it: the
 * words of a routine or of another agent must never go out as the user's own.
 */
export function latestRetryableUser(projection: ConversationProjection): RetryableMessage | null {
  if (projection.conversation.activeTurnId) return null;
  const isOfRun = (message: ConversationMessage) => message.role === "user" || isReply(message);
  const retryOf = messagesInOrder(projection).findLast(isOfRun)?.runId ?? "";
  const { origin = "user", content } = firstMessageOf(projection, retryOf) ?? {};
  if (origin !== "user" || content?.type !== "user") return null;
  const { text, images, questionAnswers } = content;
  return { retryOf, text, images, questionAnswers };
}
