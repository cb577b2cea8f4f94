import type { ChatIpcError } from "../../shared/conversations.ts";
import { isMobileApiError, type MobileApiError } from "../../shared/hq-error.ts";
import { ConversationChatSupersededError } from "../hq-connection/chat/chat-service-errors.ts";
import { ConversationRepositoryOfflineError } from "../hq-connection/conversations/conversation-repository.ts";
import { failureKind, failureSentence } from "../hq-connection/management/told-failure.ts";

/** A chat's failure reaches the page with its kind and the HQ's record. */
export function chatIpcError(error: unknown): ChatIpcError {
  const message = failureSentence(error);
  if (error instanceof ConversationChatSupersededError) return { kind: "superseded", message };
  const apiError = apiErrorOf(error);
  if (apiError) return { message, apiError };
  const kind = failureKind(error);
  return kind ? { message, kind } : { message };
}

function apiErrorOf(error: unknown): MobileApiError | undefined {
  if (error instanceof ConversationRepositoryOfflineError) {
    return { code: "gateway_offline", error: error.message, retryable: true };
  }
  const record = error instanceof Error && "apiError" in error ? error.apiError : undefined;
  return isMobileApiError(record, { allowBlankError: true }) ? record : undefined;
}
