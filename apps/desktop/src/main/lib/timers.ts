/** A wait that never keeps the application alive. */
export function quietDelay(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve();
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, milliseconds);
    timer.unref();
    signal?.addEventListener("abort", end, { once: true });
  });
}

/** A periodic chore that never keeps the application alive; the answer ends it. */
export function quietInterval(run: () => void, milliseconds: number): () => void {
  const timer = setInterval(run, milliseconds);
  timer.unref();
  return () => clearInterval(timer);
}

/** A later step that never keeps the application alive; the answer cancels it. */
export function quietTimeout(run: () => void, milliseconds: number): () => void {
  const timer = setTimeout(run, milliseconds);
  timer.unref();
  return () => clearTimeout(timer);
}

/** More than one look at an HQ takes, also at one far away. */
const LONGEST_STEP_MS = 20_000;

/**
 * Whether some of this time is left, for a loop that asks with each round. A computer's sleep takes
 * hardly any of it, although the clocks of macOS and Windows go on.
 */
export function timeLeft(milliseconds: number): () => boolean {
  let left = milliseconds;
  let last = performance.now();
  return () => {
    const now = performance.now();
    left -= Math.min(now - last, LONGEST_STEP_MS);
    last = now;
    return left > 0;
  };
}
