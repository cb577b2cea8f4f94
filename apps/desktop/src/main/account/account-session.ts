import type { AccountIdentity } from "../../shared/account.ts";
import { errorMessage } from "../lib/error-message.ts";

/** The usage data's part in signing in and out. */
export interface AccountAnalytics {
  /** Fires when the account changes. */
  accountSignal(): AbortSignal;
  /** Starts afresh for another account. */
  reset(): void;
  openSession(): void;
  signedIn(signal: AbortSignal): Promise<void>;
  /** Also goes on with a launch that waited for the account. */
  sessionRestored(signal: AbortSignal): Promise<void>;
  /** Reports the sign-out, then runs the step, unless the account changed meanwhile. */
  signOut(step: () => void): Promise<unknown>;
}

export interface AccountSessionDeps {
  readonly analytics: AccountAnalytics;
  readonly clearToken: () => void;
  readonly dropPendingToken: () => void;
  readonly saveEmail: (email: string | undefined) => Promise<void>;
  readonly healChatToken: () => Promise<void>;
  readonly noteFreshSignIn: () => void;
}

export type AccountHandlers = ReturnType<typeof createAccountHandlers>;

/** Keeps the main process in step with the sign-in that the page reports. */
export function createAccountHandlers(deps: AccountSessionDeps) {
  const { analytics } = deps;
  let held: AccountIdentity | null = null;

  const adopt = (next: AccountIdentity, isRestored: boolean) => {
    const before = held;
    held = next;
    const isSame = before?.sessionId === next.sessionId && before.orgId === next.orgId;
    const isFirstAtLaunch = isRestored && !before;
    if (isSame || isFirstAtLaunch) return;
    deps.clearToken();
    analytics.reset();
  };

  /** A disk that takes nothing keeps nobody from signing in or out. */
  const saveEmail = (email: string | undefined) =>
    deps.saveEmail(email).catch(logFailed("saving the account's e-mail"));

  return {
    /** `fresh` is a sign-in that the user has just made, not one from an earlier run. */
    async signedIn(email: string, fresh: boolean, identity: AccountIdentity): Promise<void> {
      if (fresh) deps.noteFreshSignIn();
      adopt(identity, !fresh);
      const signal = analytics.accountSignal();
      if (fresh) analytics.openSession();
      else deps.dropPendingToken();
      await saveEmail(email);
      if (signal.aborted) return;
      if (fresh) analytics.signedIn(signal).catch(logFailed("analytics sign-in"));
      else analytics.sessionRestored(signal).catch(logFailed("analytics restore"));
      deps.healChatToken().catch(logFailed("chat token repair"));
    },

    async signedOut(): Promise<void> {
      const before = held;
      await analytics.signOut(deps.clearToken);
      // Meanwhile another account has signed in, or the same one stays: its sign-out failed in the page.
      const wasOvertaken = held !== before && held?.sessionId;
      if (wasOvertaken) return;
      held = { sessionId: null, orgId: null };
      await saveEmail(undefined);
    },

    tokenChanged: (identity: AccountIdentity) => adopt(identity, false),
    /** Whether anybody has been signed in since the start. */
    wasSignedIn: () => held !== null,
  };
}

const logFailed = (step: string) => (error: unknown) =>
  console.warn(`[km] ${step} failed:`, errorMessage(error));
