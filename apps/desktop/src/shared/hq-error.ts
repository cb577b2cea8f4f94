import { isRecord } from "./records.ts";

export const MOBILE_API_ERROR_CODES = [
  "unauthorized",
  "not_found",
  "validation_failed",
  "revision_conflict",
  "conversation_busy",
  "rate_limited",
  "gateway_offline",
  "capability_required",
  "delivery_choice_required",
  "too_large",
  "too_long",
  "provider",
  "network",
  "unavailable",
  "invalid",
] as const;

export type MobileApiErrorCode = (typeof MOBILE_API_ERROR_CODES)[number];

/** The typed body of every failed HQ answer. */
export interface MobileApiError {
  readonly code: MobileApiErrorCode;
  readonly error: string;
  readonly retryable: boolean;
  readonly details?: Readonly<Record<string, unknown>>;
}

export function isApiErrorCode(value: unknown): value is MobileApiErrorCode {
  return MOBILE_API_ERROR_CODES.some((code) => code === value);
}

const KEYS = new Set(["code", "error", "retryable", "details"]);

/**
 * The management client refuses a blank sentence; the chat envelope and the pages only an empty
 * one, since they show what already passed the client.
 */
export function isMobileApiError(
  value: unknown,
  options: { allowBlankError?: boolean } = {},
): value is MobileApiError {
  if (!isRecord(value) || !Object.keys(value).every((key) => KEYS.has(key))) return false;
  const { code, error, retryable, details } = value;
  if (!isApiErrorCode(code) || typeof error !== "string" || typeof retryable !== "boolean") {
    return false;
  }
  if ((options.allowBlankError ? error : error.trim()) === "") return false;
  return !("details" in value) || isRecord(details);
}
