import type { MobileApiError, MobileApiErrorCode } from "@orvanta/desktop/shared/hq-error.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";

const STATUS: Readonly<Record<MobileApiErrorCode, number>> = {
  unauthorized: 401,
  not_found: 404,
  validation_failed: 400,
  revision_conflict: 409,
  conversation_busy: 409,
  rate_limited: 429,
  gateway_offline: 503,
  capability_required: 426,
  delivery_choice_required: 409,
  too_large: 413,
  too_long: 400,
  provider: 500,
  network: 500,
  unavailable: 503,
  invalid: 400,
};

/** A refusal with the record that both the routes and the chat socket answer. */
export class Failure extends Error {
  override readonly name = "Failure";
  readonly status: number;
  readonly record: MobileApiError;

  constructor(
    code: MobileApiErrorCode,
    error: string,
    more: {
      status?: number;
      retryable?: boolean;
      details?: Readonly<Record<string, unknown>>;
    } = {},
  ) {
    super(error);
    const { status = STATUS[code], retryable = false, details } = more;
    this.status = status;
    this.record = { code, error, retryable, details };
  }
}

const SQLITE_FULL = 13;

export const isDiskFull = (error: unknown): boolean =>
  isRecord(error) &&
  (error.errcode === SQLITE_FULL || error.code === "ENOSPC" || error.code === "EDQUOT");

/** What a client reads of any failure; the log has the rest. */
export function asFailure(error: unknown): Failure {
  if (error instanceof Failure) return error;
  const sentence = isDiskFull(error)
    ? "The disk is full. Free some space, then try again."
    : "The HQ could not do this now.";
  return new Failure("unavailable", sentence, { status: 500 });
}

export const notFound = (what: string) => new Failure("not_found", `${what} was not found.`);

export function found<Item>(item: Item | undefined, what: string): Item {
  if (item === undefined) throw notFound(what);
  return item;
}

/** The request itself is wrong. */
export const invalid = (sentence: string, reason?: string) =>
  new Failure("validation_failed", sentence, { details: reason ? { reason } : undefined });

/** The request is sound, but doesn't fit how things stand. */
export const conflict = (sentence: string, reason?: string) =>
  new Failure("validation_failed", sentence, {
    status: 409,
    details: reason ? { reason } : undefined,
  });
