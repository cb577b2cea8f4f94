import { quietDelay } from "../../lib/timers.ts";

const CHAT_ROTATION_IDLE_CHECK_MS = 60_000;
const CHAT_ROTATION_IDLE_WAIT_MS = 30 * 60_000;

/**
 * Restarts the HQ for a chat token that is due, as soon as it is idle. It runs once in the life of
 * the process: later calls do nothing.
 */
export function createChatTokenRotationRetry(deps: {
  readonly isDue: () => Promise<boolean>;
  readonly isBusy: () => Promise<boolean>;
  readonly restart: () => Promise<unknown>;
  readonly refresh: () => Promise<unknown>;
}): () => Promise<void> {
  let hasRun = false;
  return async () => {
    if (hasRun) return;
    hasRun = true;
    for (let waited = 0; await deps.isDue(); waited += CHAT_ROTATION_IDLE_CHECK_MS) {
      if (!(await deps.isBusy())) {
        await deps.restart();
        await deps.refresh();
        return;
      }
      if (waited >= CHAT_ROTATION_IDLE_WAIT_MS) return;
      await quietDelay(CHAT_ROTATION_IDLE_CHECK_MS);
    }
  };
}
