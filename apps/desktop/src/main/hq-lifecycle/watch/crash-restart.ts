import type { GatewayStatus } from "../../../shared/hq.ts";
import { singleFlight } from "../../../shared/single-flight.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { quietDelay } from "../../lib/timers.ts";

const HQ_CRASH_RESTART_DELAYS_MS = [2000, 10_000, 30_000];

/** Starts the local HQ again when it ended by itself. */
export interface CrashRestart {
  onHqExited(): Promise<void>;
  /** An HQ from an earlier launch reports no exit: its silence and its dead process show it. */
  onPoll(status: GatewayStatus): Promise<void>;
  isAtWork(): boolean;
  /** Every try failed, and the HQ hasn't been seen since. */
  hasGivenUp(): boolean;
}

export function createHqCrashRestart(deps: {
  readonly mayStart: () => Promise<boolean>;
  readonly start: () => Promise<unknown>;
  readonly isHqGone: () => Promise<boolean>;
  /** Every try failed. */
  readonly onGivenUp: () => void;
}): CrashRestart {
  let hasGivenUp = false;

  const recover = singleFlight(async () => {
    for (const delay of HQ_CRASH_RESTART_DELAYS_MS) {
      await quietDelay(delay);
      if (!(await deps.mayStart())) return;
      try {
        await deps.start();
        return;
      } catch (error) {
        console.warn(`[hq] the HQ stopped and did not start again: ${errorMessage(error)}`);
      }
    }
    hasGivenUp = true;
    if (await deps.mayStart()) deps.onGivenUp();
  });

  return {
    hasGivenUp: () => hasGivenUp,
    onHqExited: recover,
    isAtWork: () => recover.running() !== undefined,
    async onPoll(status) {
      if (status === "healthy") hasGivenUp = false;
      if (status !== "unhealthy" || recover.running()) return;
      if ((await deps.isHqGone()) && (await deps.mayStart()) && !hasGivenUp) await recover();
    },
  };
}
