import type { AccountAttempt } from "./attempts.ts";

export const SSO_TIMEOUT_MS = 180_000;
const SSO_GUARD_MARGIN_MS = 2_000;

/**
 * The SDK waits for one browser at a time, and can't be told to stop. After the user left such a
 * sign-in, the next one has to wait until the SDK gave up or the browser came back.
 */
export function createBrowserGuard(onBlocked: (until: number | null) => void) {
  let pending: { readonly attemptId: number; readonly startedAt: number } | null = null;
  let block: { readonly attemptId: number; readonly timer: ReturnType<typeof setTimeout> } | null =
    null;

  const release = (attemptId = block?.attemptId) => {
    if (!block || block.attemptId !== attemptId) return;
    clearTimeout(block.timer);
    block = null;
    onBlocked(null);
  };

  return {
    isClosed: () => pending !== null || block !== null,
    start({ id }: AccountAttempt) {
      pending = { attemptId: id, startedAt: Date.now() };
    },
    /** The browser came back, or the SDK gave up on it. */
    settle({ id }: AccountAttempt) {
      release(id);
    },
    /** Nobody waits for the browser any more. */
    forget() {
      pending = null;
    },
    blockPending() {
      if (!pending) return;
      release();
      const { attemptId, startedAt } = pending;
      const until = startedAt + SSO_TIMEOUT_MS + SSO_GUARD_MARGIN_MS;
      const timer = setTimeout(() => release(attemptId), Math.max(0, until - Date.now()));
      block = { attemptId, timer };
      onBlocked(until);
    },
  };
}
