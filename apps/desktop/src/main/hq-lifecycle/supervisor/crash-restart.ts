import type { GatewayStatus } from "../../../shared/hq.ts";
import { singleFlight } from "../../../shared/single-flight.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { quietDelay } from "../../lib/timers.ts";

const HQ_CRASH_RESTART_DELAYS_MS = [2000, 10_000, 30_000];
/** An HQ that ends sooner than this after its start has not come back. */
const LASTING_MS = 60_000;
/** So an HQ ends on purpose once its files were replaced, as by a backup: the next one reads them. */
const FILES_REPLACED = 4;

export type CrashRestart = ReturnType<typeof createHqCrashRestart>;

/** Starts the local HQ again when it ended by itself. */
export function createHqCrashRestart(deps: {
  /** Not while the user works with another HQ. */
  readonly mayStart: () => Promise<boolean>;
  readonly start: () => Promise<unknown>;
  readonly isHqGone: () => Promise<boolean>;
  /** Asked when each start succeeded, and the HQ didn't last. */
  readonly whyItEnded: () => Promise<string>;
  /** No try brought it back. */
  readonly onGivenUp: () => void;
}) {
  let givenUpFor: string | null = null;
  let tries = 0;
  let startedAt = 0;

  const recover = singleFlight(async () => {
    if (performance.now() - startedAt > LASTING_MS) tries = 0;
    let failure: string | undefined;
    while (tries < HQ_CRASH_RESTART_DELAYS_MS.length) {
      await quietDelay(HQ_CRASH_RESTART_DELAYS_MS[tries] ?? 0);
      if (!(await deps.mayStart())) return;
      tries += 1;
      try {
        await deps.start();
        startedAt = performance.now();
        return;
      } catch (error) {
        failure = errorMessage(error);
        console.warn(`[hq] the HQ stopped and did not start again: ${failure}`);
      }
    }
    tries = 0;
    givenUpFor = failure ?? (await deps.whyItEnded());
    if (await deps.mayStart()) deps.onGivenUp();
  });

  return {
    /** Why the tries came to nothing, until the HQ is seen again. */
    givenUpFor: () => givenUpFor,
    onHqExited(code?: number | null): Promise<void> {
      // It may end so again while the next one is being started.
      if (code === FILES_REPLACED) tries = 0;
      return recover();
    },
    /** Meanwhile only a person starts the HQ besides this. */
    isInCharge: () => recover.running() !== undefined || givenUpFor !== null,
    /** An HQ from an earlier launch reports no exit: its silence and its dead process show it. */
    async onPoll(status: GatewayStatus): Promise<void> {
      if (status === "healthy") givenUpFor = null;
      if (status !== "unhealthy" || recover.running()) return;
      if ((await deps.isHqGone()) && givenUpFor === null) await recover();
    },
  };
}
