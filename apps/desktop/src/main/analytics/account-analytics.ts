import type { AccountAnalytics } from "../account/account-session.ts";
import { bounded } from "../lib/bounded.ts";
import type { DesktopAnalytics } from "./desktop-analytics.ts";
import type { LaunchAnalyticsSession } from "./launch-session.ts";

const SIGN_OUT_FLUSH_TIMEOUT_MS = 2000;

export function createAccountAnalytics(
  analytics: DesktopAnalytics,
  session: LaunchAnalyticsSession,
): AccountAnalytics {
  return {
    accountSignal: analytics.accountSignal,
    reset: analytics.reset,
    openSession: session.openIfNone,
    resumeSession: session.resume,

    async signedIn(signal) {
      await analytics.loadPreference(signal);
      if (signal.aborted) return;
      analytics.track("signed_in");
      await analytics.refreshFlags(signal);
    },

    async sessionRestored(signal) {
      await analytics.loadPreference(signal);
      await analytics.refreshFlags(signal);
    },

    async signOut(step) {
      const signal = analytics.accountSignal();
      analytics.track("signed_out");
      await bounded(analytics.flush, undefined, SIGN_OUT_FLUSH_TIMEOUT_MS);
      if (signal.aborted) return false;
      step();
      analytics.reset();
      return true;
    },
  };
}
