import type { FailureKind } from "../../shared/failure-kinds.ts";
import { PRODUCT_ADDRESSES } from "../../shared/product-addresses.ts";
import { api } from "../lib/api.ts";

/** A button that leads on where an HQ did not start. */
export interface WayOut {
  readonly label: string;
  readonly run: () => Promise<unknown>;
  /** Another try would only fail again. */
  readonly isOnlyWay?: boolean;
  /** It also quits orvanta. */
  readonly isQuit?: boolean;
}

interface Advice {
  /** What to do next. */
  readonly hint: string;
  readonly wayOut?: WayOut;
  /** What a new sign-in is called, where it leads on or back to the HQ that is here. */
  readonly signInLabel?: string;
}

const RESET: WayOut = { label: "Reset HQ…", run: () => api.hqReset() };

const DIFFERENT_ACCOUNT = "Sign in with a different account";

/** For an HQ that hangs, or has a key that the keychain has lost: it outlives a quit of orvanta alone. */
const STOP_HQ: Advice = {
  hint: "If it fails again, quit and stop the HQ, then open orvanta again.",
  wayOut: { label: "Quit and stop HQ…", run: () => api.appQuitWithHq({}), isQuit: true },
};

const ADVICE: { readonly [Kind in FailureKind]?: Partial<Advice> } = {
  hqHangs: STOP_HQ,
  hqDataUnreadable: { hint: "If it fails again, send us the log.", wayOut: RESET },
  hqFolderGone: {
    hint: "If it is lost, reset the HQ to make a new one.",
    wayOut: RESET,
  },
  idTaken: {
    hint: "Reset HQ makes a new HQ. The files of this one stay on this Mac.",
    wayOut: RESET,
  },
  signedOut: { signInLabel: "Sign in again" },
  otherAccount: {
    hint: "To keep using the agents on this Mac, sign out, then sign in with the account they belong to.",
    wayOut: { label: "Set up a new HQ", run: () => api.hqUseNewHq(), isOnlyWay: true },
    signInLabel: "Sign out",
  },
  trustedDeviceRequired: {
    hint: "When your phone approves this Mac, click Try again.",
    wayOut: {
      label: "How to add a trusted phone",
      run: () =>
        api.openExternal(`${PRODUCT_ADDRESSES.helpSite}/troubleshooting#add-a-trusted-phone-first`),
    },
    signInLabel: DIFFERENT_ACCOUNT,
  },
  needsSupport: {
    hint: "Your account has no HQ and no phone left, so no device can approve this Mac.",
    wayOut: {
      label: `Write to ${PRODUCT_ADDRESSES.support}`,
      run: () => api.openExternal(`mailto:${PRODUCT_ADDRESSES.support}`),
    },
    signInLabel: DIFFERENT_ACCOUNT,
  },
  approvalDenied: { hint: "Click Try again to ask your phone again." },
  approvalExpired: { hint: "Click Try again for a new code." },
  tooManyRequests: { hint: "Wait one hour, then click Try again." },
  certificateBlocked: { hint: "When orvanta can connect, click Try again. Nothing is lost." },
  clockWrong: { hint: "When this is fixed, click Try again. Nothing is lost." },
};

/** What helps where an HQ did not start or could not be made. */
export const adviceFor = (kind: FailureKind | undefined): Advice => ({
  hint: "Try again. If it fails again, send us the log. Nothing is lost.",
  ...(kind && ADVICE[kind]),
});
