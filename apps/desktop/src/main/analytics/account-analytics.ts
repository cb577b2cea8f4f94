/*
 * Carries the account's changes over to usage analytics: a sign-in, a restored session and a
 * sign-out. Sign-in and sign-out check the signal of the account they began with, and stop early
 * once it is aborted.
 */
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
  async signedIn(signal) {
    // The preference comes first: after a stored refusal, `track` drops the event right away.
    await analytics.loadPreference(signal);
    if (signal.aborted) return;
    analytics.track("signed_in");
    await analytics.refreshFlags(signal);
  },
  async sessionRestored(signal) {
    // A launch that waited for the account reads both itself.
    if (await session.resume()) return;
    await analytics.loadPreference(signal);
    await analytics.refreshFlags(signal);
  },
  /** False when another account came between. */
  async signOut(step) {
    // Taken before the wait, since a reset during the flush puts another account in place.
    const signal = analytics.accountSignal();
    analytics.track("signed_out");
    // The last batch needs the bearer.
    await bounded(analytics.flush, undefined, SIGN_OUT_FLUSH_TIMEOUT_MS);
    if (signal.aborted) return false;
    step();
    analytics.reset();
    return true;
  },
});
