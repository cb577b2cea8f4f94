import { quietInterval } from "../lib/timers.ts";
import type { DesktopAnalytics } from "./desktop-analytics.ts";

const FLAG_REFRESH_MS = 600_000;

export type LaunchAnalyticsSession = ReturnType<typeof createLaunchAnalyticsSession>;

/** Counts the launch once its account is known, and keeps the feature flags fresh from then on. */
export function createLaunchAnalyticsSession(deps: {
  readonly analytics: DesktopAnalytics;
  readonly replayErrors: () => void;
}) {
  const { analytics } = deps;
  let opened = false;
  let pending = false;
  let running: AbortSignal | undefined;
  let stopRefreshing: (() => void) | undefined;

  const open = () => {
    pending = false;
    if (!opened) analytics.track("app_opened");
    opened = true;
  };

  const refreshFlags = async () => {
    const signal = analytics.accountSignal();
    if (await analytics.isSignedIn()) await analytics.refreshFlags(signal);
  };
  const keepFlagsFresh = () => {
    stopRefreshing ??= quietInterval(() => void refreshFlags(), FLAG_REFRESH_MS);
  };

  const run = async () => {
    const signal = analytics.accountSignal();
    if (running === signal) return false;
    running = signal;
    try {
      if (!(await analytics.isSignedIn())) return false;
      await analytics.loadPreference(signal);
      if (signal.aborted) return false;
      open();
      deps.replayErrors();
      await analytics.refreshFlags(signal);
      return !signal.aborted;
    } finally {
      if (running === signal) running = undefined;
    }
  };

  return {
    /** False when the account isn't known yet: the launch then waits for `resume`. */
    start(): Promise<boolean> {
      keepFlagsFresh();
      pending = true;
      return run();
    },
    /** False when no launch was waiting. */
    async resume(): Promise<boolean> {
      keepFlagsFresh();
      return pending && run();
    },
    /** For a sign-in that the user has just made. */
    openIfNone(): void {
      open();
      keepFlagsFresh();
    },
    stop: () => stopRefreshing?.(),
  };
}
