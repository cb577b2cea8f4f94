/** What the application knows about its own set-up, and how a new HQ comes to be. */

import type { FailureKind } from "./failure-kinds.ts";

export type StoreLockReason = "damaged" | "key_missing" | "store_missing" | "setup_incomplete";

export interface RecoveryProgress {
  readonly step: "owner" | "stop" | "start" | "account";
  readonly waiting: boolean;
}

export type RecoveryResult =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly step: "sign-in" | "owner" | "other-account" | "stop" | "start";
      readonly message: string;
    };

/** An unlock that runs, has failed or was broken off. */
export interface StoreRecovery {
  readonly progress?: RecoveryProgress;
  readonly failure?: Extract<RecoveryResult, { ok: false }>;
}

export type SetupStatus =
  | { readonly state: "needs-setup" | "ready" | "waiting-secure-storage" }
  | {
      readonly state: "store-locked";
      readonly reason: StoreLockReason;
      readonly recovery?: StoreRecovery;
    }
  | {
      readonly state: "gateway-failed";
      readonly error: string;
      readonly kind?: FailureKind | undefined;
      /** The HQ in use is on another computer. */
      readonly isRemote?: boolean;
    };

export interface SetupFacts {
  readonly signedIn: boolean;
  readonly hqEnrolled: boolean;
  readonly hqFolderExists: boolean;
  readonly hasCredential: boolean;
  readonly phonePaired: boolean;
  readonly setupCompleted: boolean;
  readonly otherAccountHq: boolean;
  /** It belongs to an account, and nobody could tell just now whether to this one. */
  readonly isOwnerUnknown: boolean;
  /** Whether the desktop shows the application's icon. */
  readonly hasTray: boolean;
}

export interface HqApproval {
  readonly approvalId: string;
  readonly approvalExpiresAt: number;
  /** 16 lowercase hexadecimal digits that the phone shows too. */
  readonly fingerprint: string;
}

export interface HqCreateProgress {
  readonly stage: "start" | "register" | "relay";
  readonly state: "running" | "done";
  readonly approval?: HqApproval;
}

export interface HqCreated {
  readonly hqId: string;
  readonly displayName: string;
}
