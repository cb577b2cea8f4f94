import type { CommandRejectedFrame } from "./chat-frames.ts";
import type { ConnectionIssue } from "./conversations.ts";
import type { MobileApiError } from "./hq-error.ts";
import { isRecord, parseJson } from "./records.ts";

/** What ended a chat socket, or why the chat service refuses a command. */
export class ChatTransportError extends Error {
  override readonly name: string = "ChatTransportError";
  readonly kind: ChatFailureKind;
  readonly retryable: boolean;
  readonly code: string | undefined;
  readonly details: Readonly<Record<string, unknown>> | undefined;
  readonly retryAfterMs: number | undefined;
  readonly closeCode: number | undefined;

  constructor(kind: ChatFailureKind, message: string, facts: ChatFailureFacts) {
    super(message);
    this.kind = kind;
    this.retryable = facts.retryable;
    this.code = facts.code;
    this.details = facts.details;
    this.retryAfterMs = facts.retryAfterMs;
    this.closeCode = facts.closeCode;
  }
}

export type ChatFailureKind = Exclude<ConnectionIssue["kind"], "gateway_offline">;

interface ChatFailureFacts {
  readonly retryable: boolean;
  readonly code?: string;
  readonly details?: Readonly<Record<string, unknown>>;
  readonly retryAfterMs?: number;
  readonly closeCode?: number;
}

/** A command that the HQ refused. */
export class ConversationChatCommandError extends Error {
  override readonly name = "ConversationChatCommandError";
  readonly commandId: string;
  readonly apiError: MobileApiError;

  constructor(refusal: CommandRejectedFrame) {
    super(refusal.error);
    this.commandId = refusal.id;
    this.apiError = {
      code: refusal.code,
      error: refusal.error,
      retryable: refusal.retryable,
      ...(refusal.details ? { details: refusal.details } : {}),
    };
  }
}

/** The reasons with which an HQ closes a socket (code 1002) that doesn't speak its contract. */
const PROTOCOL_CLOSE_REASONS = ["unsupported_contract", "invalid_frame"] as const;

export const protocolError = (reason = "invalid_frame", closeCode?: number): ChatTransportError =>
  new ChatTransportError(
    "update_required",
    `Update Zelk: gateway chat protocol error (${reason})`,
    { code: reason, retryable: false, closeCode },
  );

/** The error of a close after which the client must not reconnect. */
export function closeError(code: number, reason: string): ChatTransportError | undefined {
  if (code === 4001 || code === 4401) {
    return new ChatTransportError(
      "repair_required",
      "Gateway authorization failed. Reconnect this gateway to continue.",
      { retryable: false, closeCode: code },
    );
  }
  if (code === 4429) {
    return new ChatTransportError(
      "rate_limited",
      "Gateway rate limit reached. Retry when the countdown finishes.",
      {
        code: "rate_limited",
        retryable: true,
        retryAfterMs: parseChatRetryAfterMs(reason),
        closeCode: code,
      },
    );
  }
  if (code === 1002 && PROTOCOL_CLOSE_REASONS.some((known) => known === reason)) {
    return protocolError(reason, code);
  }
  return undefined;
}

/** Reads `{"retryAfterMs":2500}`, `{"retryAfterSeconds":3}` or the same names in plain text. */
export const parseChatRetryAfterMs = (reason: string): number | undefined =>
  retryAfterMs(parseJson(reason)) ??
  written(/retryAfterMs\D+(\d+)/i, reason, 1) ??
  written(/retryAfterSeconds\D+(\d+)/i, reason, 1000);

/** The wait that a refusal's record asks for; 0 is a wait too. */
export function retryAfterMs(value: unknown): number | undefined {
  if (!isRecord(value)) return undefined;
  if (isWait(value.retryAfterMs)) return value.retryAfterMs;
  return isWait(value.retryAfterSeconds) ? value.retryAfterSeconds * 1000 : undefined;
}

const isWait = (value: unknown): value is number => typeof value === "number" && value >= 0;

function written(pattern: RegExp, reason: string, unit: number): number | undefined {
  const digits = pattern.exec(reason)?.[1];
  return digits === undefined ? undefined : Number(digits) * unit;
}
