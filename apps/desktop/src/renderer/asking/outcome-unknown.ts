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

/** Ends once it is known what became of a change. Until then `say` is told why it takes longer. */
export async function untilKnown<Answer>(
  change: Promise<Answer>,
  say: (reason: string) => void,
): Promise<Answer> {
  try {
    return await change;
  } catch (failure) {
    if (!(failure instanceof OutcomeUnknownError)) throw failure;
    say(failure.message);
    return untilKnown(failure.outcome as Promise<Answer>, say);
  }
}
