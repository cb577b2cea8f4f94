import type { MobileApiError } from "../../shared/hq-error.ts";
import { isRecord } from "../../shared/records.ts";
import { parseJson } from "../lib/parse-json.ts";

/** The HQ's own error record: carried by a failure, or given bare. */
export function mobileError(error: unknown): MobileApiError | null {
  const record = isRecord(error) && isRecord(error.apiError) ? error.apiError : error;
  return hasCode(record) ? record : null;
}

const hasCode = (value: unknown): value is MobileApiError =>
  isRecord(value) && typeof value.code === "string";

/** Somebody changed the same thing first; its current state has to be read before the next try. */
export const isRevisionConflict = (error: unknown): boolean =>
  mobileError(error)?.code === "revision_conflict";

/** The HQ can't tell whether the failed turn already did something that must not happen twice. */
export function isUnsafeRetryRefusal(error: unknown): boolean {
  const refusal = mobileError(error);
  return refusal?.code === "validation_failed" && refusal.details?.reason === "unsafe_retry";
}

export function errorMessage(error: unknown): string {
  const message = isRecord(error) ? error.message : undefined;
  return typeof message === "string" ? message : String(error);
}

/** The HQ's own sentence where the management client put the whole answer into the message. */
export function managementErrorMessage(error: unknown): string {
  const message = errorMessage(error);
  const body = /Management API error \d+: ([\s\S]*)$/.exec(message)?.[1];
  const record = parseJson(body);
  return isRecord(record) && typeof record.error === "string" ? record.error : message;
}

/** The text of an error event, or null when it says nothing. */
export function meaningfulErrorMessage(error: unknown): string | null {
  const message = isRecord(error) ? error.message : error;
  return typeof message === "string" && message.trim() !== "" ? message : null;
}
