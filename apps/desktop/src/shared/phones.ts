import type { PairedDevice } from "./account.ts";

export const isPairedPhone = ({ clientKind, status }: PairedDevice): boolean =>
  clientKind === "mobile" && status === "active";

/** What a trusted phone scans to approve a new HQ or device. */
export const approvalCode = (approvalId: string): string => `zelk-approve:v1:${approvalId}`;

export const FIRST_PHONE_PAUSED_MESSAGE =
  "Adding a first phone is off for now, for a security fix. Your HQ is not affected. It comes back in an orvanta update.";

export const PHONE_CODE_STOPPED_MESSAGE =
  "This code was stopped. Show a new code when your phone is ready.";
