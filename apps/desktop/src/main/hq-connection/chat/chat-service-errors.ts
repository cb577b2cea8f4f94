/*
 * Names the ways in which a chat command can fail on this side and turns whatever was thrown into
 * the one error shape that a page can show. A missing subscription takes its kind and wording from
 * the socket failure behind it if that one is final; otherwise it tells of a reconnect. Transport
 * failures and two kinds of error with an apiError of their own keep their text, and everything
 * else gets one fixed sentence.
 */
import { ChatTransportError, ConversationChatCommandError } from "../../../shared/chat-errors.ts";
import type { FailureKind } from "../../../shared/failure-kinds.ts";
import { isApiErrorCode, type MobileApiError } from "../../../shared/hq-error.ts";
import { GatewayHttpError } from "../../lib/failures.ts";
import { failureSentence } from "../management/told-failure.ts";

/** The conversation was closed, or the HQ was reached anew, before a command was acknowledged. */
export class ConversationChatSupersededError extends Error {
  override readonly name = "ConversationChatSupersededError";
  readonly kind: FailureKind = "superseded";

  constructor() {
    super("HQ did not confirm this. Try again.");
  }
}

/** The conversation is archived or deleted. */
export class ConversationReadOnlyError extends Error {
  override readonly name = "ConversationReadOnlyError";
  readonly apiError: MobileApiError;

  constructor() {
    super("This conversation is read-only.");
    // Read only after super has set the message, so that both texts stay the same.
    this.apiError = { code: "validation_failed", error: this.message, retryable: false };
  }
}

/** A stop or an answer needs a live socket, or its refusal could never come back. */
export class NotSubscribedError extends ChatTransportError {
  override readonly name = "NotSubscribedError";

  constructor(socketFailure: ChatTransportError | undefined) {
    const { kind, message, code, retryable } = whyNotSubscribed(socketFailure);
    super(kind, message, { code, retryable, details: { reason: "not_subscribed" } });
  }
}

function whyNotSubscribed(
  failure: ChatTransportError | undefined,
): Pick<ChatTransportError, "kind" | "message" | "retryable"> & { code: MobileApiError["code"] } {
  // Only a final failure is told as it is: kind repair_required becomes code unauthorized, not
  // retryable. With a retryable failure, or none, the page may simply try again.
  if (failure && !failure.retryable) {
    const code = failure.kind === "repair_required" ? "unauthorized" : "unavailable";
    return { kind: failure.kind, message: failure.message, code, retryable: false };
  }
  return {
    kind: "server",
    message: "Not connected to this conversation. Reconnecting…",
    code: "gateway_offline",
    retryable: true,
  };
}

/** Why a stop or an answer never left, as the page shows it. */
export function commandRefusal(error: unknown): MobileApiError {
  if (error instanceof ChatTransportError) return transportRefusal(error);
  const record =
    error instanceof ConversationChatCommandError || error instanceof GatewayHttpError
      ? error.apiError
      : undefined;
  // Text of an unexpected error may be internal, so it doesn't reach the page.
  return record ?? SANITIZED_CHAT_COMMAND_ERROR;
}

const SANITIZED_CHAT_COMMAND_ERROR: MobileApiError = {
  code: "validation_failed",
  error: "Chat command could not be applied.",
  retryable: false,
};

function transportRefusal(error: ChatTransportError): MobileApiError {
  // A code outside the API's own list becomes gateway_offline, which keeps the result a valid
  // MobileApiError.
  return {
    code: isApiErrorCode(error.code) ? error.code : "gateway_offline",
    error: failureSentence(error),
    retryable: error.retryable,
    details: error.details,
  };
}
