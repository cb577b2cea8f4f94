import type { ChatContext, InnerOperations } from "./context.ts";
import { isOffline } from "./offline.ts";
import { MAX_CONVERSATION_REOPEN_ATTEMPTS } from "./reopening.ts";
import { reopenDelayMs } from "./retry-delay.ts";

/** Reads that are tried again when they fail: nothing else would ask for the same. */
export function sureReads({ get, after, inner }: ChatContext) {
  /** By name: what calls the next try off. */
  const nextTries = new Map<string, () => void>();

  async function readSurely(
    name: string,
    read: () => Promise<unknown>,
    attempt = 0,
  ): Promise<void> {
    const callOffNext = () => nextTries.get(name)?.();
    callOffNext();
    try {
      await read();
    } catch (error) {
      inner.handleApiError(error);
      callOffNext();
      if (attempt < MAX_CONVERSATION_REOPEN_ATTEMPTS) {
        const tryAgain = () => {
          // An HQ that is still away is asked for everything when it is back. One that is back by now
          // may have been asked before this failed.
          if (!isOffline(get())) readSurely(name, read, attempt + 1).catch(() => {});
        };
        nextTries.set(name, after(reopenDelayMs(attempt), tryAgain));
      }
      throw error;
    }
  }

  return { inner: { readSurely } satisfies Partial<InnerOperations> };
}
