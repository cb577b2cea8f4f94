import { powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createPhoneOffers } from "../account/phone-offers.ts";
import { createRelayPairing } from "../account/relay-pairing.ts";
import { accountHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import type { Running } from "./services.ts";

/** The two ways in for a phone: as a trusted one of the account, or paired with this HQ. */
export function createPhoneServices(deps: Running) {
  const { localHq, account } = deps;
  const offers = createPhoneOffers({
    hq: deps.connection.activeHq.client,
    ask: deps.mainWindow.ask,
    onClosed: (offerId) => deps.push(bridge.onPhoneOfferClosed, offerId),
  });
  powerMonitor.on("suspend", () => offers.closeOn("sleep"));
  powerMonitor.on("lock-screen", () => offers.closeOn("lock"));

  const pairing = createRelayPairing({
    ...account,
    isLocalHqActive: localHq.isActive,
    getChatToken: () => localHq.supervisor.getChatToken(),
    readAccountLabel: () => accountHqLabel({ ...account, ...account.client }),
  });
  return { offers, pairing };
}
