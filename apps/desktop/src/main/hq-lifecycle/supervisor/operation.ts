import type { FailureKind } from "../../../shared/failure-kinds.ts";

/** The HQ isn't ready for a reason that a later try may not meet. */
export class HqNotReadyError extends Error {
  override readonly name: string = "HqNotReadyError";
}

/** It runs, and nobody gets through to it. */
export class HqHangsError extends HqNotReadyError {
  readonly kind: FailureKind = "hqHangs";

  constructor(cause: unknown) {
    super("The HQ does not answer yet. Try again.", { cause });
  }
}

/** Only a restart tries the update again. */
export class HqUpdateFailedError extends HqNotReadyError {
  override readonly name = "HqUpdateFailedError";

  constructor() {
    super("The HQ update could not be verified. Restart HQ to try again.");
  }
}

export class HqOperationStoppedError extends HqNotReadyError {
  override readonly name = "HqOperationStoppedError";

  constructor() {
    super("The HQ start was cancelled because the HQ was stopped. Start HQ again to retry.");
  }
}

/** A start, restart or update of the HQ. */
export interface Operation {
  /**
   * Awaits the work and ends the operation when a stop came meanwhile. Every wait of an operation
   * goes through here: one that doesn't would start an HQ after the user stopped it.
   */
  wait<T>(work: Promise<T>): Promise<T>;
}

export function operationUntil(stop: AbortSignal): Operation {
  return {
    async wait(work) {
      const [result] = await Promise.allSettled([work]);
      if (stop.aborted) throw new HqOperationStoppedError();
      if (result.status === "rejected") throw result.reason;
      return result.value;
    },
  };
}
