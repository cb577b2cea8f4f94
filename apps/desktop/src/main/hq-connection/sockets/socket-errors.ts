/*
 * Builds the errors that the socket code raises on its own, in the same classes as those for
 * failures the HQ reports.
 */
import type { AnswerFrame } from "../../../shared/chat-commands.ts";
import { ChatTransportError, ConversationChatCommandError } from "../../../shared/chat-errors.ts";

const CONNECTION_LOST_MESSAGE = "Connection to this conversation lost. Reconnecting…";

export const connectionLost = (
  facts: { closeCode?: number | undefined; retryAfterMs?: number } = {},
) => new ChatTransportError("server", CONNECTION_LOST_MESSAGE, { retryable: true, ...facts });

/**
 * Shaped like the HQ's own rejection, so listeners handle both alike; `questionId` tells which
 * question is open again.
 */
export const lostAnswer = ({ id, questionId }: AnswerFrame) =>
  new ConversationChatCommandError({
    type: "command_rejected",
    id,
    code: "gateway_offline",
    error: "The connection was lost before your answer arrived.",
    retryable: true,
    details: { questionId },
  });

/**
 * Not retryable, since the same frame would only close the next socket too.
 */
export const tooLarge = (id: string) =>
  new ConversationChatCommandError({
    type: "command_rejected",
    id,
    code: "validation_failed",
    error: "This message is too large for your HQ. Shorten it, or remove pictures.",
    retryable: false,
  });
