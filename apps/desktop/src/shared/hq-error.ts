import { anyRecord, exactly, flag, ifGiven, type Read, reads, such, text } from "./reader.ts";

const MOBILE_API_ERROR_CODES = [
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

export const isApiErrorCode = (value: unknown): value is MobileApiErrorCode =>
  MOBILE_API_ERROR_CODES.some((code) => code === value);
export const errorCode = reads(isApiErrorCode);

/** The typed body of every failed HQ answer. */
export type MobileApiError = Read<typeof apiError>;
export const apiError = exactly({
  code: errorCode,
  error: such(text, (sentence) => sentence.trim() !== ""),
  retryable: flag,
  details: ifGiven(anyRecord),
});
