import { createStore } from "zustand/vanilla";
import type { AccountIdentity } from "../../../shared/account.ts";
import { ACCOUNT_MESSAGES, errorCode, humanMessage } from "./account-messages.ts";
import {
  type AccountSdk,
  needsExtraCheck,
  needsPassword,
  noNavigate,
  type SdkAnswer,
  type SignInResource,
  type SignUpProgress,
  type SignUpResource,
} from "./account-sdk.ts";
import { type AccountAttempt, type AttemptStart, createAttempts } from "./attempts.ts";
import { besideNoSession } from "./beside-no-session.ts";
import { createBrowserSignIn } from "./browser-sign-in.ts";
import { createFinisher } from "./finish-sign-in.ts";
import { withTimeLimit } from "./time-limit.ts";

export type BrowserProvider = "google" | "apple";

export interface AccountFlowState {
  readonly step: "checking" | "email" | "code" | "password" | "browser" | "error" | "done";
  readonly email: string;
  readonly error: string | null;
  readonly notice: string | null;
  readonly busy: boolean;
  /** The SDK still waits for an earlier browser sign-in. */
  readonly ssoStillOpen: boolean;
  /** Until when Google and Apple are closed, in milliseconds since the epoch. */
  readonly ssoBlockedUntil: number | null;
  readonly provider: BrowserProvider | null;
  /** False for a session that was there at the launch. */
  readonly fresh: boolean;
}

const TRANSFER_CODE = "sign_up_if_missing_transfer";

export type AccountFlow = ReturnType<typeof createAccountFlow>;

/**
 * Signs people in, and up when the address is new. Each thing that they start is an attempt; a
 * session counts only for the attempt it belongs to, and what comes late changes nothing.
 */
export function createAccountFlow(deps: {
  sdk: AccountSdk;
  redirectUrl: string;
  /** The SDK's load, when it started without the service; nothing may be asked beside it. */
  finishLateLoad: () => Promise<void> | undefined;
  /** Ends what is still being asked for the sign-in that was left. */
  dropCalls: () => void;
  /** Opens an address that the SDK has opened before. */
  reopenBrowser: (address: string) => void;
  reportSignIn: (email: string, identity: AccountIdentity) => void;
}) {
  let { sdk } = deps;
  const clerk = () => sdk.clerk;
  /**
   * What the code was sent for. The SDK puts whatever was answered last in its place, be it a sign-in
   * that was given up.
   */
  let codeFor = { isNew: false, signIn: sdk.signIn, signUp: sdk.signUp };
  let latestCall = 0;
  /** The sign-up that the password is asked for. */
  let passwordFor: string | undefined;

  const state = createStore<AccountFlowState>(() => ({
    step: sdk.clerk.user ? "checking" : "email",
    email: "",
    error: null,
    notice: null,
    busy: false,
    ssoStillOpen: false,
    ssoBlockedUntil: null,
    provider: null,
    fresh: false,
  }));
  const set = state.setState;

  const attempts = createAttempts(clerk);
  const { finish, claim, release, isClaimed } = createFinisher({
    clerk,
    attempts,
    reportSignIn: deps.reportSignIn,
    onDone: () => {
      browser.stopWaiting();
      set({ error: null, step: "done" });
    },
    onFailed: (error) => fail(humanMessage(error)),
  });

  const begin = (start: AttemptStart) => {
    set({ fresh: true });
    return attempts.begin(start);
  };

  const browser = createBrowserSignIn({
    ...deps,
    clerk,
    state,
    attempts,
    begin,
    fail,
    finish,
    openPasswordStep,
    needsSignInAfter,
  });

  function fail(error: string) {
    browser.stopWaiting();
    set({ error, step: "error" });
  }

  /** It's the user's turn: only a field that is open for typing can take the focus. */
  const ask = (step: "code" | "password") => set({ step, busy: false });

  /** Only the latest of the user's actions may still show its failure. */
  async function act(work: (attempt: AccountAttempt) => Promise<void>): Promise<void> {
    const attempt = attempts.current();
    latestCall += 1;
    const call = latestCall;
    set({ error: null, notice: null, busy: true });
    try {
      await work(attempt);
    } catch (error) {
      release(attempt);
      if (call === latestCall) {
        if (error instanceof SignInEnded) fail(error.message);
        else set({ error: humanMessage(error) });
      }
    }
    if (call === latestCall) set({ busy: false });
  }

  async function complete(attempt: AccountAttempt, completed: SignInResource | SignUpResource) {
    claim(attempt);
    if (attempt.kind !== "browser" && completed.createdSessionId) {
      attempts.noteEmailSession(completed.createdSessionId);
    }
    const { error } = await withTimeLimit(completed.finalize({ navigate: noNavigate }));
    if (!attempts.isCurrent(attempt)) {
      release(attempt);
      attempts.dropStraySession();
      return;
    }
    if (error) throw new SignInEnded(humanMessage(error));
    await finish(attempt);
  }

  async function completeSignUp(attempt: AccountAttempt, signUp: SignUpResource) {
    if (needsPassword(signUp)) openPasswordStep(attempt, signUp);
    else {
      assertComplete(signUp);
      await complete(attempt, signUp);
    }
  }

  function openPasswordStep(attempt: AccountAttempt, { id }: SignUpProgress) {
    if (!attempts.isCurrent(attempt)) return;
    passwordFor = id;
    ask("password");
  }

  /** False when the load failed, or brought a session back. */
  async function needsSignInAfter(load: Promise<void>): Promise<boolean> {
    let isNeeded = false;
    await act(async () => {
      await withTimeLimit(load);
      isNeeded = !sdk.clerk.session;
    });
    return isNeeded;
  }

  async function startEmail(address: string) {
    const load = deps.finishLateLoad();
    if (load && !(await needsSignInAfter(load))) return;
    const email = address.trim();
    begin({ kind: "email", email });
    set({ email, provider: null });
    await act(async (attempt) => {
      const { signIn, signUp } = sdk;
      let isNew = false;
      await besideNoSession(clerk, attempts, () =>
        accepted(signIn.create({ identifier: email, signUpIfMissing: true })),
      ).catch((error) => {
        isNew = errorCode(error) === "form_identifier_not_found";
        if (!isNew) throw error;
      });
      if (isNew) {
        await accepted(signUp.create({ emailAddress: email }));
        await accepted(signUp.verifications.sendEmailCode());
      } else await accepted(signIn.emailCode.sendCode());
      if (!attempts.isCurrent(attempt)) return;
      codeFor = { isNew, signIn, signUp };
      ask("code");
    });
    // An answer that is still to come must not end up in the next try.
    if (state.getState().step === "email") resetSignIn();
  }

  const verifyCode = (code: string) =>
    act(async (attempt) => {
      const { isNew, signIn, signUp } = codeFor;
      if (isNew) {
        await accepted(signUp.verifications.verifyEmailCode({ code }));
        return completeSignUp(attempt, signUp);
      }
      const { error } = await withTimeLimit(signIn.emailCode.verifyCode({ code }));
      const isTransfer =
        (!error || errorCode(error) === TRANSFER_CODE) &&
        (signIn.isTransferable ||
          sdk.clerk.client?.signIn.firstFactorVerification.status === "transferable");
      if (error && !isTransfer) throw error;
      if (signIn.status === "complete") return complete(attempt, signIn);
      if (isTransfer) {
        const transferred = await withTimeLimit(signUp.create({ transfer: true }));
        if (transferred.error) throw new SignInEnded(humanMessage(transferred.error));
        return completeSignUp(attempt, signUp);
      }
      throw new SignInEnded(ACCOUNT_MESSAGES[needsExtraCheck(signIn) ? "extraCheck" : "generic"]);
    });

  async function submitPassword(password: string) {
    const { signUp } = sdk;
    if (!signUp.id || signUp.id !== passwordFor) return fail(ACCOUNT_MESSAGES.sessionChanged);
    await act(async (attempt) => {
      if (signUp.status !== "complete") await accepted(signUp.password({ password }));
      assertComplete(signUp);
      await complete(attempt, signUp);
    });
  }

  const resend = () =>
    act(async () => {
      const { isNew, signIn, signUp } = codeFor;
      await accepted(isNew ? signUp.verifications.sendEmailCode() : signIn.emailCode.sendCode());
      set({ notice: ACCOUNT_MESSAGES.codeResent });
    });

  /** Back to the first screen, from wherever the sign-in stands. */
  function backToEmail() {
    browser.leave();
    // The browser may have come back already, while its sign-in is still being finished.
    attempts.dropStraySession();
    latestCall += 1;
    set({ error: null, notice: null, busy: false, step: "email" });
    resetSignIn();
  }

  function resetSignIn() {
    deps.dropCalls();
    sdk.signIn.reset().catch(() => {});
  }

  function retry() {
    if (sdk.clerk.user && attempts.ownsActiveSession()) {
      browser.stopWaiting();
      set({ error: null, step: "checking" });
      finish(attempts.current());
      return;
    }
    backToEmail();
  }

  return {
    state,
    actions: {
      startEmail,
      verifyCode,
      submitPassword,
      resend,
      backToEmail,
      startSso: browser.start,
      retry,
    },

    /** The SDK's resources are new ones after each of their changes. */
    update(next: AccountSdk) {
      sdk = next;
      browser.noteLoaded();
    },

    /** The SDK knows another user or session. */
    sessionChanged() {
      const { user, session } = sdk.clerk;
      const attempt = attempts.current();
      if (!user || !session || isClaimed(attempt)) return;
      if (attempts.ownsActiveSession()) finish(attempt);
      else attempts.dropStraySession();
    },
  };
}

/** Nothing on the present screen helps: the sign-in ends with its sentence. */
class SignInEnded extends Error {}

async function accepted(call: Promise<SdkAnswer>) {
  const { error } = await withTimeLimit(call);
  if (error) throw error;
}

function assertComplete({ status }: SignUpProgress) {
  if (status === "missing_requirements")
    throw new SignInEnded(ACCOUNT_MESSAGES.missingRequirements);
  if (status !== "complete") throw new SignInEnded(ACCOUNT_MESSAGES.generic);
}
