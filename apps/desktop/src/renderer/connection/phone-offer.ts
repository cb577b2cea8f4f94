import { createStore } from "zustand";
import type { PhoneApprovalList, PhoneApprovalOutcome, PhoneOffer } from "../../shared/account.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { settle } from "../hq-state/settle.ts";
import { api } from "../lib/api.ts";

const PHONE_POLL_MS = 2000;
const CODE_LIFE_MS = 5 * 60_000;

export type PhoneOfferView =
  | { readonly kind: "starting" }
  /** While `asking`, a phone has scanned the code and the main process asks the user. */
  | { readonly kind: "offer"; readonly offer: PhoneOffer; readonly asking: boolean }
  | { readonly kind: "failed"; readonly message: string }
  | { readonly kind: "expired" | "stopped" }
  | { readonly kind: "denied" | "allowed"; readonly label: string }
  /** A phone became a trusted one in another way meanwhile. */
  | { readonly kind: "trusted"; readonly label: string; readonly approvedOn: string }
  /** The HQ can't add phones. */
  | { readonly kind: "unavailable" };

/** The life of a code that adds a phone, from its making to the user's answer. */
export function createPhoneOffering() {
  const view = createStore<PhoneOfferView>(() => ({ kind: "starting" }));
  let expiry: ReturnType<typeof setTimeout> | undefined;
  let nextPoll: ReturnType<typeof setTimeout> | undefined;

  /** Answers whether the view is still the one that is shown. */
  function show(next: PhoneOfferView): () => boolean {
    clearTimeout(expiry);
    clearTimeout(nextPoll);
    const openId = offerIdOf(view.getState());
    // One that was stopped is closed already.
    if (openId && openId !== offerIdOf(next) && next.kind !== "stopped") cancel(openId);
    view.setState(next, true);
    return () => view.getState() === next;
  }

  async function showNewCode(): Promise<void> {
    const isCurrent = show({ kind: "starting" });
    try {
      const offer = await api.phoneOfferCreate();
      if (!isCurrent()) {
        if (offer) cancel(offer.offerId);
      } else if (offer) awaitScan({ ...offer, expiresAt: endOnOurClock(offer.expiresAt) });
      else show({ kind: "unavailable" });
    } catch (error) {
      if (isCurrent()) show(failed(error, "Could not make a code. Try again."));
    }
  }

  function awaitScan(offer: PhoneOffer): void {
    const isCurrent = show({ kind: "offer", offer, asking: false });
    const poll = async () => {
      const list = await api.phoneApprovalsList().catch(() => NO_NEWS);
      if (!isCurrent()) return;
      const notice = list?.notices[0];
      const approval = list?.approvals.find(({ offerId }) => offerId === offer.offerId);
      if (!list) show({ kind: "unavailable" });
      else if (notice) show({ kind: "trusted", ...notice });
      else if (approval) await confirm(offer, approval.approvalId);
      else nextPoll = setTimeout(poll, PHONE_POLL_MS);
    };
    expiry = setTimeout(() => show({ kind: "expired" }), offer.expiresAt - Date.now());
    nextPoll = setTimeout(poll, PHONE_POLL_MS);
  }

  async function confirm(offer: PhoneOffer, approvalId: string): Promise<void> {
    const isCurrent = show({ kind: "offer", offer, asking: true });
    const answered = settle(() => api.phoneApprovalConfirm(approvalId), findAdded);
    const ending = await untilKnown(answered, () => {}).then(
      ({ outcome, label }): PhoneOfferView => ({ kind: outcome, label }),
      (error) => failed(error, "Could not send your answer."),
    );
    // A phone that was allowed just before its code was stopped is on the account all the same.
    if (isCurrent() || (ending.kind === "allowed" && view.getState().kind === "stopped")) {
      show(ending);
    }
  }

  return {
    view,
    showNewCode,
    /** Shows a first code. What it answers takes the code back and drops all that is under way. */
    enter() {
      const stopListening = api.onPhoneOfferClosed((offerId) => {
        if (offerId === offerIdOf(view.getState())) show({ kind: "stopped" });
      });
      showNewCode();
      return () => {
        stopListening();
        show({ kind: "starting" });
      };
    },
  };
}

/** A new code that has ended or lives too long shows that this computer's clock isn't the account's. */
function endOnOurClock(expiresAt: number): number {
  const now = Date.now();
  return expiresAt > now && expiresAt <= now + CODE_LIFE_MS ? expiresAt : now + CODE_LIFE_MS;
}

const offerIdOf = (view: PhoneOfferView): string | null =>
  view.kind === "offer" ? view.offer.offerId : null;

/** A code is offered only to an account without a trusted phone. */
const findAdded = async (): Promise<PhoneApprovalOutcome | false> =>
  (await api.signersActiveCount()) > 0 && { outcome: "allowed", label: "" };

const NO_NEWS: PhoneApprovalList = { approvals: [], notices: [] };

const failed = (error: unknown, fallback: string): PhoneOfferView => ({
  kind: "failed",
  message: ipcErrorMessage(error, fallback),
});

/** A code that can't be taken back runs out by itself. */
function cancel(offerId: string): void {
  api.phoneOfferCancel(offerId).catch(() => {});
}
