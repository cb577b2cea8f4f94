import { powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createPhoneOffers } from "../account/phone-offers.ts";
import { createRelayPairing } from "../account/relay-pairing.ts";
import type { HqConnection } from "../hq-connection/hq-connection.ts";
import { readHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { MainWindow } from "../window/main-window.ts";
import type { AccountServices } from "./account.ts";
import type { LocalHqServices } from "./local-hq.ts";

export type PhoneServices = ReturnType<typeof createPhoneServices>;

/** The two ways in for a phone: as a trusted one of the account, or paired with this HQ. */
export function createPhoneServices(deps: {
  localHq: LocalHqServices;
  connection: HqConnection;
  account: AccountServices;
  mainWindow: MainWindow;
  push: PushToPage;
}) {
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
    readAccountLabel: () =>
      readHqLabel({ ...account, ...account.client, readLocalLabel: async () => null }),
  });
  return { offers, pairing };
}
