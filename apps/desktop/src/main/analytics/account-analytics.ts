import type { AccountAnalytics } from "../account/account-session.ts";
import { bounded } from "../lib/in-background.ts";
import type { DesktopAnalytics } from "./desktop-analytics.ts";
import type { LaunchAnalyticsSession } from "./launch-session.ts";

const SIGN_OUT_FLUSH_TIMEOUT_MS = 2000;

export const createAccountAnalytics = (
  analytics: DesktopAnalytics,
  session: LaunchAnalyticsSession,
): AccountAnalytics => ({
  accountSignal: analytics.accountSignal,
  reset: analytics.reset,
  openSession: session.openIfNone,
  signedIn: (signal) => analyticsSignedIn(analytics, signal),
  async sessionRestored(signal) {
    // A launch that waited for the account reads both itself.
    if (await session.resume()) return;
    await analytics.loadPreference(signal);
    await analytics.refreshFlags(signal);
  },
  signOut: (step) => analyticsSignOut(analytics, step),
});

async function analyticsSignedIn(analytics: DesktopAnalytics, signal: AbortSignal): Promise<void> {
  await analytics.loadPreference(signal);
  if (signal.aborted) return;
  analytics.track("signed_in");
  await analytics.refreshFlags(signal);
}

/** The last batch needs the bearer, so it goes first. False when another account came between. */
async function analyticsSignOut(analytics: DesktopAnalytics, step: () => void): Promise<boolean> {
  const signal = analytics.accountSignal();
  analytics.track("signed_out");
  await bounded(analytics.flush, undefined, SIGN_OUT_FLUSH_TIMEOUT_MS);
  if (signal.aborted) return false;
  step();
  analytics.reset();
  return true;
}
