/** Tells a result that is still wanted from one that something newer overtook. */
export interface ConversationLifecycleEpoch {
  /** Starts a new epoch; the test it answers stays true until the next `begin` or `invalidate`. */
  begin(): () => boolean;
  invalidate(): void;
}

export function createEpoch(): ConversationLifecycleEpoch {
  let current = 0;
  return {
    begin() {
      current += 1;
      const mine = current;
      return () => mine === current;
    },
    invalidate() {
      current += 1;
    },
  };
}
