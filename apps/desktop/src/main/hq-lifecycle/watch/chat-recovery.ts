import { createLatest } from "../../../shared/latest.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { quietTimeout } from "../../lib/timers.ts";

const CHAT_RETRY_FIRST_MS = 1000;
const CHAT_RETRY_MAX_MS = 30_000;

/** Connects the chat whenever the HQ turns healthy, and tries again while that fails. */
export interface ChatRecovery {
  /** Tries now; fails with what the attempt fails with. */
  refresh(): Promise<void>;
  stop(): void;
}

export function createChatRecovery(deps: {
  /** Whether the HQ's conversations are online; null when something newer decides that. */
  readonly connect: () => Promise<boolean | null>;
  readonly isHealthy: () => boolean;
}): ChatRecovery {
  const attempts = createLatest();
  let retries = 0;
  let cancelRetry = () => {};

  const settle = (online: boolean) => {
    if (online || !deps.isHealthy()) {
      retries = 0;
      return;
    }
    const delay = Math.min(CHAT_RETRY_MAX_MS, CHAT_RETRY_FIRST_MS * 2 ** retries);
    retries += 1;
    cancelRetry = quietTimeout(retry, delay);
  };

  const refresh = async () => {
    cancelRetry();
    const { isLast } = attempts.begin();
    try {
      const online = await deps.connect();
      if (online !== null && isLast()) settle(online);
    } catch (error) {
      if (isLast()) settle(false);
      throw error;
    }
  };

  const retry = () => {
    if (deps.isHealthy()) refresh().catch(logFailedRefresh);
  };

  return {
    refresh,
    stop() {
      cancelRetry();
      retries = 0;
      attempts.begin();
    },
  };
}

export const logFailedRefresh = (error: unknown): void =>
  console.error(
    `[chat] failed to refresh healthy gateway conversation context: ${errorMessage(error)}`,
  );
