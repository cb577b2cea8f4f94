import type { MessageBoxOptions } from "electron";
import type { PhoneApprovalOutcome } from "../../shared/account.ts";
import { createLatest } from "../../shared/latest.ts";
import { PHONE_CODE_STOPPED_MESSAGE } from "../../shared/phones.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { GatewayHttpError } from "../lib/failures.ts";
import { ALLOW_BUTTON, phoneApprovalDialog, plainLine } from "./phone-approval-dialog.ts";

const PHONE_TOO_MANY_CODES_MESSAGE = "Too many codes. Try again in an hour.";

interface OpenOffer {
  readonly offerId: string;
  /** Takes the offer's question off the screen. */
  readonly closing: AbortController;
}

export type PhoneOffers = ReturnType<typeof createPhoneOffers>;

/**
 * Adds a trusted phone to the account: the HQ makes a code, a phone scans it, and the user is asked
 * here, where no page can answer for them. One code is open at a time, and only while they can see it.
 */
export function createPhoneOffers(deps: {
  hq(): Promise<GatewayManagementClient>;
  ask: (question: MessageBoxOptions) => Promise<number>;
  onClosed: (offerId: string) => void;
}) {
  const { hq } = deps;
  const making = createLatest();
  let open: OpenOffer | null = null;
  let isConfirming = false;

  const listApprovals = async () => (await hq()).listPhoneApprovals();
  const cancel = async (offerId: string) => (await hq()).cancelPhoneOffer(offerId);

  function forget(): void {
    open?.closing.abort();
    open = null;
  }

  function cancelUnasked(offerId: string, reason: string): void {
    cancel(offerId).catch((error: unknown) =>
      console.warn(`[phone] could not cancel the offer on ${reason}:`, error),
    );
  }

  /** Also stops an offer that is still being made. Answers the one that was open. */
  function close(reason: string): string | undefined {
    const offerId = open?.offerId;
    making.begin();
    forget();
    if (offerId) cancelUnasked(offerId, reason);
    return offerId;
  }

  async function decide(approvalId: string): Promise<PhoneApprovalOutcome> {
    const list = await listApprovals();
    if (!list) return { outcome: "unavailable", label: "" };
    const approval = list.approvals.find(
      (candidate) => candidate.approvalId === approvalId && candidate.offerId === open?.offerId,
    );
    if (!approval || !open) return { outcome: "expired", label: "" };

    const { signal } = open.closing;
    const button = await deps.ask({ ...phoneApprovalDialog(approval), signal });
    // Not every system can close the box: what is pressed in it afterwards counts as no.
    const isStopped = signal.aborted;
    const decision = button === ALLOW_BUTTON && !isStopped ? "allow" : "deny";
    const result = await (await hq()).decidePhoneApproval(approvalId, decision);

    const label = plainLine(approval.label);
    if (isStopped) return { outcome: "stopped", label };
    if (result !== "done") return { outcome: result, label };
    return { outcome: decision === "allow" ? "allowed" : "denied", label };
  }

  return {
    listApprovals,

    /** None where the HQ can't add phones. */
    async create() {
      const { isLast: isWanted } = making.begin();
      const offer = await (await hq()).createPhoneOffer().catch(sayTooManyCodes);
      if (!isWanted()) {
        if (offer) cancelUnasked(offer.offerId, "a late answer");
        throw new Error(PHONE_CODE_STOPPED_MESSAGE);
      }
      forget();
      open = offer && { offerId: offer.offerId, closing: new AbortController() };
      return offer;
    },

    async cancel(offerId: string): Promise<void> {
      if (open?.offerId === offerId) forget();
      await cancel(offerId);
    },

    async confirm(approvalId: string): Promise<PhoneApprovalOutcome> {
      if (isConfirming) throw new Error("A confirm is already open.");
      isConfirming = true;
      try {
        return await decide(approvalId);
      } finally {
        isConfirming = false;
      }
    },

    /** The user has left the computer; the page is told. */
    closeOn(reason: "sleep" | "lock"): void {
      const offerId = close(reason);
      if (offerId) deps.onClosed(offerId);
    },

    /** The page that showed the code is gone. */
    releasePage(): void {
      close("window close or reload");
    },
  };
}

function sayTooManyCodes(error: unknown): never {
  const isTooMany = error instanceof GatewayHttpError && error.status === 429;
  throw isTooMany ? new Error(PHONE_TOO_MANY_CODES_MESSAGE, { cause: error }) : error;
}
