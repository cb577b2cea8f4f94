import { HQ_CREATION_FAILURE as FAILURE } from "../../shared/hq-creation-failure.ts";
import { PRODUCT_ADDRESSES } from "../../shared/product-addresses.ts";
import { api } from "../lib/bridge.ts";

const DATA_UNREADABLE = "The HQ can't read its data.";
const FOLDER_GONE = "The HQ's folder is gone.";

const IF_AGAIN = "If it fails again, send us the log.";
const STOP_HQ = "If it fails again, quit and stop the HQ, then open orvanta again.";

/** An HQ that hangs, or has a key that nobody knows any more. A quit of orvanta alone leaves it as it is. */
const STUCK_HQ = [
  "The HQ does not answer yet.",
  "The HQ (pid",
  "Another HQ already runs in this folder",
  "Another orvanta HQ uses this folder",
] as const;

/** What to do next, by how the failure begins. */
const HINTS: readonly (readonly [beginning: string, hint: string])[] = [
  ...STUCK_HQ.map((beginning) => [beginning, STOP_HQ] as const),
  [DATA_UNREADABLE, IF_AGAIN],
  [FOLDER_GONE, "If it is lost, reset the HQ to begin with a new one."],
  [FAILURE.otherAccount, "If you signed in with the wrong account, sign in with the other one."],
  [FAILURE.trustedDeviceRequired, "When your phone approves this Mac, click Try again."],
  [
    FAILURE.needsSupport,
    "Your account has no HQ and no phone left, so no device can approve this Mac.",
  ],
  [FAILURE.approvalDenied, "Click Try again to ask your phone again."],
  [FAILURE.approvalExpired, "Click Try again for a new code."],
  [FAILURE.tooManyRequests, "Wait one hour, then click Try again."],
  [FAILURE.certificateBlocked, "When orvanta can connect, click Try again. Nothing is lost."],
  [FAILURE.clockWrong, "When this is fixed, click Try again. Nothing is lost."],
];

export const hintFor = (error: string): string =>
  HINTS.find(([beginning]) => error.startsWith(beginning))?.[1] ??
  "Try again. If it fails again, send us the log. Nothing is lost.";

export interface RecoveryAction {
  readonly label: string;
  readonly run: () => Promise<unknown>;
  /** Another try would only fail again. */
  readonly isOnlyWay?: boolean;
  /** It also quits orvanta. */
  readonly isQuit?: boolean;
}

const RESET: RecoveryAction = { label: "Reset HQ…", run: () => api().hqReset() };

const STOP: RecoveryAction = {
  label: "Quit and stop HQ…",
  run: () => api().appQuitWithHq({}),
  isQuit: true,
};

const RECOVERY_ACTIONS: readonly (readonly [beginning: string, action: RecoveryAction])[] = [
  ...STUCK_HQ.map((beginning) => [beginning, STOP] as const),
  [DATA_UNREADABLE, RESET],
  [FOLDER_GONE, RESET],
  [FAILURE.idTaken, { ...RESET, isOnlyWay: true }],
  [
    FAILURE.otherAccount,
    { label: "Set up a new HQ", run: () => api().hqUseNewHq(), isOnlyWay: true },
  ],
  [
    FAILURE.trustedDeviceRequired,
    {
      label: "How to add a trusted phone",
      run: () =>
        api().openExternal(
          `${PRODUCT_ADDRESSES.helpSite}/troubleshooting#add-a-trusted-phone-first`,
        ),
    },
  ],
  [
    FAILURE.needsSupport,
    {
      label: `Write to ${PRODUCT_ADDRESSES.support}`,
      run: () => api().openExternal(`mailto:${PRODUCT_ADDRESSES.support}`),
    },
  ],
];

export const recoveryFor = (error: string): RecoveryAction | undefined =>
  RECOVERY_ACTIONS.find(([beginning]) => error.startsWith(beginning))?.[1];

const DIFFERENT_ACCOUNT = "Sign in with a different account";

/** Where only a new sign-in leads on, or back to the HQ that is here. */
const SIGN_IN_LABELS: ReadonlyMap<string, string> = new Map([
  [FAILURE.signedOut, "Sign in again"],
  [FAILURE.otherAccount, DIFFERENT_ACCOUNT],
  [FAILURE.trustedDeviceRequired, DIFFERENT_ACCOUNT],
  [FAILURE.needsSupport, DIFFERENT_ACCOUNT],
]);

export const signInLabelFor = (error: string): string | undefined => SIGN_IN_LABELS.get(error);
