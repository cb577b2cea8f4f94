/** So long a message waits by itself. Later nobody thinks of it any more, and it has to be sent again. */
export const MESSAGE_PATIENCE_MS = 10 * 60_000;

/** Also where the clock was put right since. */
export const hasWaitedLong = (since: number): boolean =>
  Math.abs(Date.now() - since) > MESSAGE_PATIENCE_MS;
