import type { PairedDevice } from "./account.ts";

export const isPairedPhone = ({ clientKind, status }: PairedDevice): boolean =>
  clientKind === "mobile" && status === "active";

/** What a trusted phone scans to approve a new HQ or device. */
export const approvalCode = (approvalId: string): string => `zelk-approve:v1:${approvalId}`;

// The main process fails with these sentences, and the pages recognise or repeat them.

export const FIRST_PHONE_PAUSED_MESSAGE =
  "Adding a first phone is off for now, for a security fix. Your HQ is not affected. It comes back in an orvanta update.";

export const NOT_ENROLLED_MESSAGE = "Sign in and enroll this HQ to pair a device.";

export const PHONE_CODE_STOPPED_MESSAGE =
  "This code was stopped. Show a new code when your phone is ready.";
