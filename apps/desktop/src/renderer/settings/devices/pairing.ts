import { createStore } from "zustand";
import type { PairingStart, RelayPairingInfo } from "../../../shared/account.ts";
import type { FailureKind } from "../../../shared/failure-kinds.ts";
import { failureKind, ipcErrorMessage } from "../../asking/ipc-error.ts";
import { tellLateChange } from "../../asking/late-changes.ts";
import { api } from "../../lib/api.ts";

const CHECK_INTERVAL_MS = 2000;

const CLOSED_NOTICE = {
  expired: "The approval code expired. Select Show QR code to try again.",
  "not-found": "The pairing was declined. Select Show QR code to try again.",
  gone: "This pairing can no longer be used. Select Show QR code to try again.",
};

export type PendingPairing = Extract<PairingStart, { kind: "pending" }>;

export type PairingPhase =
  | {
      readonly kind: "idle";
      readonly message?: {
        readonly tone: "error" | "notice";
        readonly text: string;
        readonly kind?: FailureKind | undefined;
      };
    }
  | { readonly kind: "minting" }
  /** `failure` is that of the last check; the checks go on. */
  | { readonly kind: "approving"; readonly pending: PendingPairing; readonly failure?: string }
  | { readonly kind: "ready"; readonly info: RelayPairingInfo };

export type Pairing = ReturnType<typeof createPairing>;

/** The way from "Show QR code" to a device's code, over a trusted phone's approval if need be. */
export function createPairing() {
  const phase = createStore<PairingPhase>(() => ({ kind: "idle" }));
  let nextCheck: ReturnType<typeof setTimeout> | undefined;

  /** Answers whether the phase is still the one that is shown. */
  function enter(next: PairingPhase): () => boolean {
    clearTimeout(nextCheck);
    phase.setState(next, true);
    // The account lists one more device from now on.
    if (next.kind === "ready") tellLateChange();
    return () => phase.getState() === next;
  }

  function close(why: keyof typeof CLOSED_NOTICE): void {
    enter({ kind: "idle", message: { tone: "notice", text: CLOSED_NOTICE[why] } });
  }

  function awaitApproval(pending: PendingPairing, failure?: string): void {
    const timeLeft = () => pending.approvalExpiresAt - Date.now();
    if (timeLeft() <= 0) {
      close("expired");
      return;
    }
    const isCurrent = enter({ kind: "approving", pending, ...(failure && { failure }) });
    const check = async () => {
      try {
        const claim = await api.pairingClaim(pending.pairingId);
        if (!isCurrent()) return;
        if (claim.kind === "ready") enter(claim);
        else if (claim.kind === "pending") awaitApproval(pending);
        else close(timeLeft() <= 0 ? "expired" : claim.kind);
      } catch (error) {
        const text = ipcErrorMessage(error, "Could not check the approval.");
        if (isCurrent()) awaitApproval(pending, text);
      }
    };
    nextCheck = setTimeout(check, Math.min(CHECK_INTERVAL_MS, timeLeft()));
  }

  return {
    phase,
    async showQrCode() {
      const isCurrent = enter({ kind: "minting" });
      try {
        const start = await api.pairingGetInfo();
        if (!isCurrent()) return;
        if (start.kind === "ready") enter(start);
        else awaitApproval(start);
      } catch (error) {
        const text = ipcErrorMessage(error, "Failed to load pairing info");
        const kind = failureKind(error);
        const tone = kind === "firstPhonePaused" ? "notice" : "error";
        if (isCurrent()) enter({ kind: "idle", message: { tone, text, kind } });
      }
    },
    /** Takes the code off the screen if it is that of this pairing. */
    dropRevoked(pairingId: string) {
      if (displayedPairingId(phase.getState()) === pairingId) enter({ kind: "idle" });
    },
    /** Drops all that is under way; the pairing itself stays with the account. */
    reset() {
      enter({ kind: "idle" });
    },
  };
}

export function displayedPairingId(phase: PairingPhase): string | null {
  if (phase.kind === "approving") return phase.pending.pairingId;
  return phase.kind === "ready" ? phase.info.pairingId : null;
}

/** What the phone app reads: exactly these keys, in this order. */
export function qrPayload(info: RelayPairingInfo): string {
  const { host, secure, mgmtToken, chatToken, relayCredential } = info;
  return JSON.stringify({ v: 2, host, secure, mgmtToken, chatToken, relayCredential });
}
