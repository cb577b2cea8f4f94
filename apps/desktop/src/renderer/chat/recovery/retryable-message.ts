import type { SentMessage } from "../../chat-state/chat-store/state.ts";
import type { ConversationProjection, TimelineEntry } from "../../chat-state/projection/model.ts";

export type RetryableMessage = SentMessage & Required<Pick<SentMessage, "retryOf">>;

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
      const { runId: retryOf, text, images } = input;
      return { retryOf, text, images };
    }
    const message = entry.kind === "message" ? messages.get(entry.messageId) : undefined;
    if (message?.role !== "user" || message.deliveryKind === "steer") return undefined;
    const { runId: retryOf, origin = "user", content } = message;
    if (origin !== "user" || content.type !== "user") return null;
    const { text, images, questionAnswers } = content;
    return { retryOf, text, images, questionAnswers };
  };
  const last = timeline.findLast((entry) => begunBy(entry) !== undefined);
  return (last && begunBy(last)) ?? null;
}

/** Whether a run was begun by anybody but the user. */
export function isUnasked(projection: ConversationProjection | undefined, runId: string): boolean {
  const first = projection?.messages.get(projection.firstMessageIds.get(runId) ?? "");
  return (first?.origin ?? "user") !== "user";
}
