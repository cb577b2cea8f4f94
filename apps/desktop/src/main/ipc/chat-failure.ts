import { isDeepStrictEqual } from "node:util";
import type { ChatIpcError } from "../../shared/conversations.ts";
import type { MobileApiError } from "../../shared/hq-error.ts";
import { isRecord } from "../../shared/records.ts";
import { ConversationChatSupersededError } from "../hq-connection/chat/chat-service-errors.ts";
import { ConversationRepositoryOfflineError } from "../hq-connection/conversations/conversation-repository.ts";
import { failureKind, failureSentence } from "../hq-connection/management/told-failure.ts";
import { withoutSecrets } from "../lib/without-secrets.ts";
import { formatLogArg } from "../log/format-log-value.ts";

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
  return (error as { readonly apiError?: MobileApiError } | undefined)?.apiError;
}

/** By channel, with what the failed call was about, such as an agent's id. */
const last = new Map<string, { readonly line: string; readonly subject: unknown }>();

/**
 * Writes down what a page isn't told. What the page sent may be a key or a private text, and an HQ
 * may repeat it in its refusal, so that is left out. A poll that goes on failing costs one line.
 */
export function logFailure(channel: string, args: readonly unknown[], error: unknown): void {
  const line = withoutSecrets(formatLogArg(error), textsIn(args));
  if (last.get(channel)?.line === line) return;
  last.set(channel, { line, subject: args[0] });
  console.warn(`[page] ${channel} failed: ${line}`);
}

/** What works again is worth a line when it fails anew. */
export function noteSuccess(channel: string, [subject]: readonly unknown[]): void {
  if (isDeepStrictEqual(last.get(channel)?.subject, subject)) last.delete(channel);
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return isRecord(value) ? Object.values(value).flatMap(textsIn) : [];
}
