/** Nobody can tell yet what became of a change: its answer was lost, and the HQ can't be read. */
export class OutcomeUnknownError extends Error {
  override readonly name = "OutcomeUnknownError";
  /** Settles as the change would have, as soon as it is known. */
  readonly outcome: Promise<unknown>;

  constructor(outcome: Promise<unknown>) {
    super("HQ did not answer. We are checking whether this was done.");
    this.outcome = outcome;
  }
}

/** Settles when it is known what became of a change. `onWait` hears when that takes longer. */
export async function whenKnown(
  change: Promise<unknown>,
  onWait?: (text: string) => void,
): Promise<unknown> {
  try {
    return await change;
  } catch (failure) {
    if (!(failure instanceof OutcomeUnknownError)) throw failure;
    onWait?.(failure.message);
    return whenKnown(failure.outcome, onWait);
  }
}
