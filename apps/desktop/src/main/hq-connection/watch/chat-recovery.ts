import { quietTimeout } from "../../lib/timers.ts";

const CHAT_RETRY_FIRST_MS = 1000;
const CHAT_RETRY_MAX_MS = 30_000;

/** Connects the chat whenever the HQ turns healthy, and tries again while that fails. */
export function createChatRecovery(deps: {
  /** Whether the HQ's conversations are online; null when something newer decides that. */
  readonly connect: () => Promise<boolean | null>;
  readonly isHealthy: () => boolean;
}) {
  let retries = 0;
  let cancelRetry = () => {};

  const stop = () => {
    cancelRetry();
    retries = 0;
  };

  const refresh = async () => {
    cancelRetry();
    const online = await deps.connect();
    if (online === null) return;
    if (online || !deps.isHealthy()) return stop();
    const delay = Math.min(CHAT_RETRY_MAX_MS, CHAT_RETRY_FIRST_MS * 2 ** retries);
    retries += 1;
    cancelRetry = quietTimeout(() => void (deps.isHealthy() && refresh()), delay);
  };

  return {
    /** Tries now. */
    refresh,
    stop,
  };
}
