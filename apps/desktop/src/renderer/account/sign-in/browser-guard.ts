import type { AccountAttempt } from "./attempts.ts";

export const SSO_TIMEOUT_MS = 180_000;
const SSO_GUARD_MARGIN_MS = 2_000;

/**
 * The SDK waits for one browser at a time, and can't be told to stop. After the user left such a
 * sign-in, the next one has to wait until the SDK gave up or the browser came back.
 */
export function createBrowserGuard(onBlocked: (until: number | null) => void) {
  /** The sign-in for whose browser the SDK waits. */
  let open: { readonly id: number; readonly startedAt: number } | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** The browser came back, the SDK gave up on it, or another try may begin all the same. */
  const settle = ({ id }: { readonly id: number }) => {
    if (open?.id !== id) return;
    clearTimeout(timer);
    open = null;
    onBlocked(null);
  };

  return {
    isClosed: () => open !== null,
    start({ id }: AccountAttempt) {
      open = { id, startedAt: Date.now() };
    },
    settle,
    leave() {
      if (!open) return;
      const until = open.startedAt + SSO_TIMEOUT_MS + SSO_GUARD_MARGIN_MS;
      clearTimeout(timer);
      timer = setTimeout(settle, Math.max(0, until - Date.now()), open);
      onBlocked(until);
    },
  };
}
