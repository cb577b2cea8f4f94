import type { StoreApi } from "zustand/vanilla";
import type { AccountFlowState, BrowserProvider } from "./account-flow.ts";
import {
  ACCOUNT_MESSAGES,
  humanMessage,
  isBrowserStillOpen,
  isBrowserTimeout,
} from "./account-messages.ts";
import {
  type AccountClerk,
  needsExtraCheck,
  needsPassword,
  type SignUpProgress,
  stayOnPage,
} from "./account-sdk.ts";
import type { AccountAttempt, AttemptStart, Attempts } from "./attempts.ts";
import { besideNoSession } from "./beside-no-session.ts";
import { createBrowserGuard, SSO_TIMEOUT_MS } from "./browser-guard.ts";
import { withTimeLimit } from "./time-limit.ts";

/** The part of a sign-in that happens on a provider's page, in the system's browser. */
export function createBrowserSignIn(deps: {
  clerk: () => AccountClerk;
  state: StoreApi<AccountFlowState>;
  attempts: Attempts;
  redirectUrl: string;
  reopenBrowser: (address: string) => void;
  finishLateLoad: () => Promise<void> | undefined;
  needsSignInAfter: (load: Promise<void>) => Promise<boolean>;
  begin: (start: AttemptStart) => AccountAttempt;
  fail: (error: string) => void;
  finish: (attempt: AccountAttempt) => Promise<void>;
  openPasswordStep: (attempt: AccountAttempt, signUp: SignUpProgress) => void;
}) {
  const { clerk, state, attempts, begin, fail, finish } = deps;
  const set = state.setState;
  const loaded = Promise.withResolvers<void>();
  const guard = createBrowserGuard((ssoBlockedUntil) => set({ ssoBlockedUntil }));
  let timer: ReturnType<typeof setTimeout> | undefined;

  const stopWaiting = () => clearTimeout(timer);

  async function start(provider: BrowserProvider): Promise<void> {
    if (guard.isClosed()) return openBrowserAgain();
    const load = deps.finishLateLoad();
    if (load && !(await deps.needsSignInAfter(load))) return;
    const attempt = begin({ kind: "browser" });
    guard.start(attempt);
    set({ provider, ssoStillOpen: false, error: null, notice: null, step: "browser" });
    stopWaiting();
    timer = setTimeout(() => {
      begin({ kind: "left" });
      guard.settle(attempt);
      fail(ACCOUNT_MESSAGES.ssoTimeout);
    }, SSO_TIMEOUT_MS);

    try {
      await openBrowser(attempt, provider);
      guard.settle(attempt);
      if (!attempts.isCurrent(attempt)) return;
    } catch (error) {
      return browserFailed(attempt, error);
    }
    const { session, client } = clerk();
    if (session || !client) return finish(attempt);
    // The browser is back, so nothing more will come of it.
    const { signIn, signUp } = client;
    if (needsExtraCheck(signIn)) return fail(ACCOUNT_MESSAGES.extraCheck);
    if (needsPassword(signUp)) {
      stopWaiting();
      set({ email: signUp.emailAddress ?? "" });
      return deps.openPasswordStep(attempt, signUp);
    }
    const isLacking = signUp.status === "missing_requirements";
    fail(ACCOUNT_MESSAGES[isLacking ? "missingRequirements" : "generic"]);
  }

  /** The SDK still waits for the browser, whose window may be closed by now. */
  function openBrowserAgain() {
    const address = clerk().client?.signIn.firstFactorVerification.externalVerificationRedirectURL;
    if (state.getState().step === "browser" && address) deps.reopenBrowser(address.href);
  }

  async function openBrowser(attempt: AccountAttempt, provider: BrowserProvider) {
    // On a busy computer the first click comes before the SDK has loaded.
    if (!clerk().client) await withTimeLimit(loaded.promise);
    await besideNoSession(clerk, attempts, async () => {
      if (!attempts.isCurrent(attempt)) return;
      await clerk().client?.signIn.authenticateWithRedirect({
        strategy: `oauth_${provider}`,
        redirectUrl: deps.redirectUrl,
        redirectUrlComplete: deps.redirectUrl,
        __internal_callbackParams: stayOnPage,
      });
    });
  }

  function browserFailed(attempt: AccountAttempt, error: unknown) {
    const isStillOpen = isBrowserStillOpen(error);
    const isCurrent = attempts.isCurrent(attempt);
    if (isCurrent || !isStillOpen) guard.settle(attempt);
    if (!isCurrent) return;
    if (isStillOpen) {
      set({ ssoStillOpen: true });
      return;
    }
    begin({ kind: "left" });
    stopWaiting();
    if (isBrowserTimeout(error)) fail(ACCOUNT_MESSAGES.ssoTimeout);
    else set({ error: humanMessage(error), step: "email" });
  }

  return {
    start,
    stopWaiting,
    leave() {
      stopWaiting();
      guard.leave();
      begin({ kind: "left" });
    },
    noteLoaded() {
      if (clerk().client) loaded.resolve();
    },
  };
}
