import { isKeychainTimeout } from "../../lib/failures.ts";
import { quietTimeout } from "../../lib/timers.ts";

const KEYCHAIN_RETRY_DELAYS_MS = [30_000, 60_000, 120_000, 240_000, 300_000];

/** After a keychain that didn't answer: tries the HQ's start again until it does. */
export function createKeychainRetry(deps: {
  /** What had to wait: as a rule the start of the HQ. True when it still has to. */
  readonly start: () => Promise<boolean>;
  /** The keychain answered, or something else is wrong now. */
  readonly onEnd: () => void;
}) {
  let armed = false;
  let step = 0;
  let cancel = () => {};

  const schedule = () => {
    cancel();
    const delay =
      KEYCHAIN_RETRY_DELAYS_MS[Math.min(step, KEYCHAIN_RETRY_DELAYS_MS.length - 1)] ?? 0;
    step += 1;
    cancel = quietTimeout(attempt, delay);
  };

  async function attempt(): Promise<void> {
    if (!armed) return;
    cancel();
    const isWaiting = await deps.start().catch(isKeychainTimeout);
    if (!isWaiting) deps.onEnd();
    if (!armed) return;
    if (isWaiting) return schedule();
    armed = false;
  }

  return {
    arm(): void {
      if (armed) return;
      armed = true;
      step = 0;
      schedule();
    },
    /** The user is back, so this is a good moment. */
    poke: attempt,
  };
}
