import { HQ_UNREACHABLE } from "../../shared/hq-away.ts";

/** Nothing reached an HQ, so nothing can have changed there. */
export class HqUnreachableError extends Error {
  override readonly name = "HqUnreachableError";

  constructor(message = HQ_UNREACHABLE, options?: ErrorOptions) {
    super(message, options);
  }
}

/** An HQ may have heard the request, and done what it asks. */
export class HqAnswerLostError extends Error {
  override readonly name = "HqAnswerLostError";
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
}

/**
 * The connection failed, not the answer. `fetch` reports that as a TypeError, as the runtime does a
 * mistake in our own code, so the text has to tell them apart.
 */
export const isFetchFailure = (error: unknown): boolean =>
  error instanceof TypeError && /fetch failed|terminated|network|ECONNREFUSED/i.test(error.message);

/** Whether a service could not be reached or didn't answer in time. */
export const isTransportFailure = (error: unknown): boolean =>
  isFetchFailure(error) ||
  error instanceof HqUnreachableError ||
  error instanceof HqAnswerLostError ||
  (error instanceof Error && (error.name === "AbortError" || error.name === "TimeoutError"));
