import { list, number, type Read, record, text } from "./reader.ts";

/** The user's account at the hosted services: its HQs, phones and usage data. */

/** The account SDK's name for the only token that its page stores. */
export const ACCOUNT_TOKEN_KEY = "__clerk_client_jwt";

export interface AccountIdentity {
  readonly sessionId: string | null;
  readonly orgId: string | null;
}

export interface ControlPlaneStatus {
  readonly signedIn: boolean;
  readonly enrolled: boolean;
  readonly hqId: string;
  readonly displayName: null;
  readonly email: string | null;
  readonly relayHost: string | null;
}

/** One of the account's HQs as the pages list them. */
export interface AccountHqSummary {
  readonly gatewayId: string;
  readonly displayName: string | null;
  readonly hqVersion: string | null;
  readonly status: string;
  readonly createdAt: number;
  /** Only in the list that the pages get. */
  readonly thisMac?: boolean;
}

export interface PairedDevice {
  readonly id: string;
  readonly label: string;
  readonly clientKind?: string;
  readonly status?: string;
  readonly createdAt?: string;
  readonly deviceId?: string;
}

export interface RelayPairingInfo {
  readonly mode: "relay";
  readonly host: string;
  readonly secure: true;
  /** The chat bearer: a phone never gets the management bearer. */
  readonly mgmtToken: string;
  readonly chatToken: string;
  readonly relayCredential: string;
  readonly pairingId: string;
}

export type PairingStart =
  | {
      readonly kind: "pending";
      readonly pairingId: string;
      readonly approvalId: string;
      readonly approvalExpiresAt: number;
    }
  | { readonly kind: "ready"; readonly info: RelayPairingInfo };

export type PairingCheck =
  | { readonly kind: "pending" | "gone" | "not-found" }
  | { readonly kind: "ready"; readonly info: RelayPairingInfo };

export type PhoneOffer = Read<typeof phoneOffer>;
export const phoneOffer = record({ offerId: text, qrPayload: text, expiresAt: number });

/** The user says yes to the name and the code of the phone that asks, so nothing stands in for them. */
export type PhoneApproval = Read<typeof phoneApproval>;
const phoneApproval = record({ approvalId: text, offerId: text, label: text, keyEnding: text });

export type PhoneApprovalList = Read<typeof phoneApprovals>;
export const phoneApprovals = record({
  approvals: list(phoneApproval),
  notices: list(record({ label: text, approvedOn: text })),
});

export interface PhoneApprovalOutcome {
  readonly outcome: "allowed" | "denied" | "expired" | "stopped" | "unavailable";
  readonly label: string;
}

export interface AnalyticsPreference {
  readonly enabled: boolean;
  readonly available: boolean;
}

/** A page's report of its own crash; it never carries the error's message. */
export interface RendererErrorReport {
  readonly kind: "uncaught_exception" | "unhandled_rejection";
  readonly error_type: string;
  readonly stack?: string;
}

/** What an error report may carry as the name of its error. */
export const ERROR_TYPE = /^[A-Za-z_$][\w$.:]{0,63}$/;
