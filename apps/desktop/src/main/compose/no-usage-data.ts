import type { AccountAnalytics } from "../account/account-session.ts";

/** Signing in and out without usage data: nothing is collected or sent. */
export const noUsageData: AccountAnalytics = {
  accountSignal: () => new AbortController().signal,
  reset: () => undefined,
  openSession: () => undefined,
  resumeSession: async () => true,
  signedIn: async () => undefined,
  sessionRestored: async () => undefined,
  signOut: async (step) => step(),
};
