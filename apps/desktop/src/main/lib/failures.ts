import type { AbsenceKind, FailureKind } from "../../shared/failure-kinds.ts";
import { HQ_UNREACHABLE } from "../../shared/hq-away.ts";
import type { MobileApiError } from "../../shared/hq-error.ts";
import { isRecord, parseJson } from "../../shared/records.ts";
import { withCauses } from "./error-message.ts";
import { isWebPage } from "./page-answer.ts";

/** Nothing reached an HQ, so nothing can have changed there. */
export class HqUnreachableError extends Error {
  override readonly name = "HqUnreachableError";
  readonly kind: AbsenceKind;

  constructor(
    message = HQ_UNREACHABLE,
    options?: ErrorOptions,
    kind: AbsenceKind = "hqUnreachable",
  ) {
    super(message, options);
    this.kind = kind;
  }
}

/** An HQ may have heard the request, and done what it asks. */
export class HqAnswerLostError extends Error {
  override readonly name = "HqAnswerLostError";
  readonly kind: FailureKind = "hqAnswerLost";
}

/** An HQ answered, or something in its place, and it wasn't a success. */
export class GatewayHttpError extends Error {
  override readonly name = "GatewayHttpError";
  readonly status: number;
  readonly body: string;
  /** What the HQ itself says of its refusal. */
  readonly apiError: MobileApiError | undefined;

  constructor(status: number, request: string, body: string, apiError?: MobileApiError) {
    // The page of a relay or a tunnel is another one each time, and says nothing of the HQ.
    const said = isWebPage(body) ? "(a web page)" : body;
    super(`HQ ${request} failed: ${status} ${said}`.trimEnd());
    this.status = status;
    this.body = body;
    this.apiError = apiError;
  }
}

/** An HQ did what was asked, and told it in a way that can't be read here. */
export class OddAnswerError extends Error {
  override readonly name = "OddAnswerError";
  readonly kind: FailureKind = "hqAnswerLost";
}

/** Whether an HQ could not be reached or didn't answer in time. */
export const isTransportFailure = (error: unknown): boolean =>
  error instanceof HqUnreachableError || error instanceof HqAnswerLostError;

export class KeychainTimeoutError extends Error {
  override readonly name: string = "KeychainTimeoutError";

  constructor(account: string, timeoutMs: number) {
    super(`The keychain did not answer for "${account}" within ${Math.round(timeoutMs / 1000)} s`);
  }
}

export const isKeychainTimeout = (error: unknown): boolean =>
  withCauses(error).some((one) => one instanceof KeychainTimeoutError);

/** An answer of the control plane that isn't a success. */
export class ControlPlaneError extends Error {
  override readonly name = "ControlPlaneError";
  readonly status: number;
  /** What the control plane itself calls the refusal, such as "approval_denied". */
  readonly reason: string | null;

  constructor(request: string, status: number, body: string) {
    super(`control plane ${request} failed: HTTP ${status} ${body}`.trimEnd());
    this.status = status;
    this.reason = reasonIn(body);
  }
}

/** There was no answer, or none of the account's. */
export class AccountUnreachableError extends Error {
  override readonly name = "AccountUnreachableError";
  constructor(options?: ErrorOptions) {
    super("We could not reach orvanta. Check your connection, then try again.", options);
  }
}

function reasonIn(body: string): string | null {
  const answer = parseJson(body);
  return isRecord(answer) && typeof answer.error === "string" ? answer.error : null;
}
