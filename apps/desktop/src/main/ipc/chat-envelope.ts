import type { ChatIpcError, ChatIpcResult } from "../../shared/conversations.ts";
import { isMobileApiError, type MobileApiError } from "../../shared/hq-error.ts";
import { ConversationChatSupersededError } from "../hq-connection/chat/chat-service-errors.ts";
import { ConversationRepositoryOfflineError } from "../hq-connection/conversations/conversation-repository.ts";
import { failureSentence } from "../hq-connection/management/told-failure.ts";
import { logFailure } from "./log-failure.ts";

/** Runs a chat request so that its failure reaches the page with its kind and the HQ's record. */
export async function captureChatIpcResult<T>(run: () => Promise<T>): Promise<ChatIpcResult<T>> {
  try {
    return { ok: true, value: await run() };
  } catch (error) {
    return { ok: false, error: chatIpcError(error) };
  }
}

export const enveloped =
  <Args extends readonly unknown[], T>(run: (...args: Args) => Promise<T>) =>
  (...args: Args): Promise<ChatIpcResult<T>> =>
    captureChatIpcResult(() => run(...args));

function chatIpcError(error: unknown): ChatIpcError {
  const message = failureSentence(error);
  if (error instanceof ConversationChatSupersededError) return { kind: "superseded", message };
  logFailure("chat", [], error);
  const apiError = apiErrorOf(error);
  return apiError ? { message, apiError } : { message };
}

function apiErrorOf(error: unknown): MobileApiError | undefined {
  if (error instanceof ConversationRepositoryOfflineError) {
    return { code: "gateway_offline", error: error.message, retryable: true };
  }
  const record = error instanceof Error && "apiError" in error ? error.apiError : undefined;
  return isMobileApiError(record, { allowBlankError: true }) ? record : undefined;
}
