import type { ChatIpcFailure } from "../../shared/conversations.ts";
import { type FailureKind, isAbsence, isFailureKind } from "../../shared/failure-kinds.ts";
import { isRecord } from "../../shared/records.ts";

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:(\w*)Error: )?/;

const UNCONFIRMED = "HQ did not confirm this. Try again.";

/** The sentence to show for a failed bridge call, or for any other failure. */
export function ipcErrorMessage(error: unknown, fallback?: string): string {
  if (!(error instanceof Error)) return fallback ?? String(error);
  if (error instanceof ConversationChatSupersededError) return UNCONFIRMED;
  return error.message.replace(BRIDGE_PREFIX, "");
}

/** What else the main process tells of a failure: the name of the error's class, or the chat's envelope. */
export function failureKind(error: unknown): FailureKind | undefined {
  if (!(error instanceof Error)) return undefined;
  const { kind, apiError } = error as Error & { readonly [fact in "kind" | "apiError"]?: unknown };
  if (isRecord(apiError) && apiError.code === "gateway_offline") return "hqUnreachable";
  const told = kind ?? BRIDGE_PREFIX.exec(error.message)?.[1];
  return isFailureKind(told) ? told : undefined;
}

/** Why something failed, for a place that does more about it than say so. */
export interface Failure {
  readonly sentence: string;
  readonly kind?: FailureKind | undefined;
}

export const failureOf = (error: unknown): Failure => ({
  sentence: ipcErrorMessage(error),
  kind: failureKind(error),
});

/** Whether the change may have been made all the same: the HQ was asked, and no answer came. */
export const isAnswerLost = (error: unknown): boolean => failureKind(error) === "hqAnswerLost";

export const isHqAway = (error: unknown): boolean => isAbsence(failureKind(error));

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
  const { apiError, kind } = error;
  throw Object.assign(new Error(error.message), kind && { kind }, apiError && { apiError });
}
