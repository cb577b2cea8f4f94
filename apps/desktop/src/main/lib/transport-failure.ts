import type { AbsenceKind, FailureKind } from "../../shared/failure-kinds.ts";
import { HQ_UNREACHABLE } from "../../shared/hq-away.ts";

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
export class HqRefusedError extends Error {
  readonly status: number;
  readonly body: string;

  constructor(message: string, status: number, body: string) {
    super(message.trimEnd());
    this.status = status;
    this.body = body;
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
