import type { CreationFailureKind, FailureKind } from "./failure-kinds.ts";
import { HQ_CREATION_FAILURE } from "./hq-creation-failure.ts";

/** A failure in the user's words, with its kind where a page does more about it than say so. */
export class KnownFailure extends Error {
  readonly kind: FailureKind | undefined;

  constructor(message: string, kind?: FailureKind, options?: ErrorOptions) {
    super(message, options);
    this.kind = kind;
  }
}

export const creationFailure = (kind: CreationFailureKind, options?: ErrorOptions): KnownFailure =>
  new KnownFailure(HQ_CREATION_FAILURE[kind], kind, options);
