import type { ChatIpcFailure } from "../../shared/conversations.ts";
import { isMobileApiError } from "../../shared/hq-error.ts";
import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** The sentence to show for a failed bridge call. */
export function ipcErrorMessage(error: unknown, fallback?: string): string {
  if (!(error instanceof Error)) return fallback ?? String(error);
  return error.message.replace(BRIDGE_PREFIX, "");
}

/** A command outlived the subscription it was sent under; nobody knows yet what became of it. */
export class ConversationChatSupersededError extends Error {
  override readonly name = "ConversationChatSupersededError";

  constructor() {
    super("Conversation subscription changed before the command was acknowledged");
  }
}

export function isChatIpcFailure(value: unknown): value is ChatIpcFailure {
  return (
    isRecord(value) &&
    value.orvantaChatIpcFailure === true &&
    isRecord(value.error) &&
    typeof value.error.message === "string"
  );
}

/** Throws the error that a failed chat call stands for: own fields of an error don't cross the bridge. */
export function unwrapChatIpcResult({ error }: ChatIpcFailure): never {
  if (error.kind === "superseded") throw new ConversationChatSupersededError();
  const { apiError } = error;
  throw Object.assign(
    new Error(error.message),
    isMobileApiError(apiError, { allowBlankError: true }) && { apiError },
  );
}

export function errorMessage(error: unknown): string {
  const message = isRecord(error) ? error.message : undefined;
  return typeof message === "string" ? message : String(error);
}

/** How each of the two management clients words a refusal, with the HQ's answer at its end. */
const REFUSAL = /(?:Management API error \d+:|HQ [\w:]+ failed: \d+) ([\s\S]*)$/;

/** The HQ's own sentence where a management client put the whole answer into the message. */
export function managementErrorMessage(error: unknown): string {
  const message = errorMessage(error);
  const record = parseJson(REFUSAL.exec(message)?.[1]);
  return isRecord(record) && typeof record.error === "string" ? record.error : message;
}

/** The same without the bridge's prefix where the HQ sent no sentence. */
export const plainError = (error: unknown): string =>
  managementErrorMessage(ipcErrorMessage(error));
