import { bridge } from "../../shared/bridge-contract.ts";
import type { PhoneOffers } from "../account/phone-offers.ts";
import type { RelayPairing } from "../account/relay-pairing.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerPhoneChannels(
  channels: ChannelRegistry,
  { pairing, offers }: { pairing: RelayPairing; offers: PhoneOffers },
): void {
  channels.handle(bridge.pairingGetInfo, pairing.startPairing);
  channels.handle(bridge.pairingClaim, pairing.claimPairing);

  channels.handle(bridge.phoneOfferCreate, offers.create);
  channels.handle(bridge.phoneOfferCancel, (id) => offers.cancel(checkedId("offer", id)));
  channels.handle(bridge.phoneApprovalsList, offers.listApprovals);
  channels.handle(bridge.phoneApprovalConfirm, (id) => offers.confirm(checkedId("approval", id)));
}

const MAX_ID_LENGTH = 256;

function checkedId(what: "offer" | "approval", id: unknown): string {
  if (typeof id === "string" && id !== "" && id.length <= MAX_ID_LENGTH) return id;
  throw new Error(`A ${what} id is required.`);
}
