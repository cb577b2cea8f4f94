import type { MobileApiError } from "../../shared/hq-error.ts";
import { isRecord } from "../../shared/records.ts";
import { ipcErrorMessage, isHqAway } from "../asking/ipc-error.ts";
import { type ChatRefusal, STOP_THE_REPLY_FIRST } from "./archive.ts";

/** The HQ's own error record: carried by a failure, or given bare. */
export function mobileError(error: unknown): MobileApiError | null {
  const record = isRecord(error) && isRecord(error.apiError) ? error.apiError : error;
  return hasCode(record) ? record : null;
}

const hasCode = (value: unknown): value is MobileApiError =>
  isRecord(value) && typeof value.code === "string";

/** It repeats the name, since the field in which that was typed has closed. */
export const renameFailure = (title: string, error: unknown): string =>
  `Could not rename the chat to "${title}". ${changeFailure(error)}`;

export const deleteFailure = (error: unknown): string =>
  `Could not delete the chat. ${changeFailure(error)}`;

/** The page may hear of a reply only after the HQ has refused for it. */
const changeFailure = (error: unknown): string =>
  isBusy(error) ? STOP_THE_REPLY_FIRST : ipcErrorMessage(error);

export const olderChatsFailure = (error: unknown): string =>
  `Could not load older chats. ${ipcErrorMessage(error)}`;

/** The HQ has said no. After any other failure a command may have arrived all the same. */
export function isRefusal(error: unknown): boolean {
  const record = mobileError(error);
  return record !== null && record.code !== "gateway_offline";
}

/**
 * An HQ that is overloaded, or doesn't take the key any more, refuses before it looks at the command:
 * an earlier copy may have arrived.
 */
export function isTurnedAway(error: unknown): boolean {
  const { code = "", retryable } = mobileError(error) ?? {};
  const isOverload =
    retryable === true && ["unavailable", "rate_limited", "network"].includes(code);
  return isOverload || code === "unauthorized";
}

/** The conversation takes no ordinary message while a reply runs in it. */
export const isBusy = (error: unknown): boolean => mobileError(error)?.code === "conversation_busy";

/** The same, known before the HQ is asked. */
export const busyChat = (): Error =>
  Object.assign(new Error(STOP_THE_REPLY_FIRST), {
    apiError: { code: "conversation_busy", error: STOP_THE_REPLY_FIRST, retryable: true },
  });

export function refusalFor(error: unknown, sentence = ipcErrorMessage(error)): ChatRefusal {
  if (isHqAway(error)) return { sentence, reason: "offline" };
  return { sentence, reason: isBusy(error) ? "running" : null };
}

/** Somebody changed the same thing first; its current state has to be read before the next try. */
export const isRevisionConflict = (error: unknown): boolean =>
  mobileError(error)?.code === "revision_conflict";

/** The HQ can't tell whether the failed turn already did something that must not happen twice. */
export function isUnsafeRetryRefusal(error: unknown): boolean {
  const refusal = mobileError(error);
  return refusal?.code === "validation_failed" && refusal.details?.reason === "unsafe_retry";
}

/** A command of a goal wasn't taken; the HQ tells why in the conversation itself. */
export function isGoalCommandRefusal(error: unknown): boolean {
  const refusal = mobileError(error);
  return refusal?.code === "validation_failed" && refusal.details?.goalCommand === true;
}

/** The text of an error event, or null when it says nothing. */
export function meaningfulErrorMessage(error: unknown): string | null {
  const message = isRecord(error) ? error.message : error;
  return typeof message === "string" && message.trim() !== "" ? message : null;
}
