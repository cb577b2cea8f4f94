import type { MobileImage, QuestionCardAnswers } from "../../../shared/chat-frames.ts";
import type { ConversationProjection, TimelineEntry } from "../../chat-state/projection/model.ts";

export interface RetryableMessage {
  readonly runId: string;
  readonly text: string;
  readonly images: readonly MobileImage[] | undefined;
  readonly questionAnswers: QuestionCardAnswers | undefined;
}

/**
 * The message that began the conversation's last run, if that is over and the user wrote it: the
 * words of a routine or of another agent must never go out as the user's own.
 */
export function latestRetryableUser(projection: ConversationProjection): RetryableMessage | null {
  const { conversation, timeline, messages, inputs } = projection;
  if (conversation.activeTurnId) return null;

  /** Undefined for an entry that begins no run: a reply, a notice, a steer. */
  const begunBy = (entry: TimelineEntry): RetryableMessage | null | undefined => {
    if (entry.kind === "input") {
      const input = inputs.get(entry.inputId);
      if (input?.kind !== "follow_up" || !input.runId) return undefined;
      const { runId, text, images } = input;
      return { runId, text, images, questionAnswers: undefined };
    }
    const message = entry.kind === "message" ? messages.get(entry.messageId) : undefined;
    if (message?.role !== "user" || message.deliveryKind === "steer") return undefined;
    const { runId, origin = "user", content } = message;
    if (origin !== "user" || content.type !== "user") return null;
    const { text, images, questionAnswers } = content;
    return { runId, text, images, questionAnswers };
  };
  const last = timeline.findLast((entry) => begunBy(entry) !== undefined);
  return (last && begunBy(last)) ?? null;
}
