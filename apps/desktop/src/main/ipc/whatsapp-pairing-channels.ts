import type { EventEmitter } from "node:events";
import type { CredentialStore } from "@zelk/channels";
import { bridge } from "../../shared/bridge-contract.ts";
import { type HqInUse, stayWithHq } from "../hq-connection/active-hq/same-hq.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

interface PairingDeps extends HqInUse {
  /** The main window's page, the only one that may call. */
  page(): Pick<EventEmitter, "on" | "off"> | undefined;
  push: PushToPage;
}

/** Each of these means that the wizard is no longer there. */
const LEAVING = ["did-navigate-in-page", "did-navigate", "destroyed"];

/** Links a WhatsApp account, one pairing at a time. */
export function registerWhatsAppPairingHandlers(
  channels: ChannelRegistry,
  deps: PairingDeps,
): void {
  let running: AbortController | undefined;

  channels.handle(bridge.whatsappStartPairing, async (appId) => {
    // Before the first wait, or two starts in a row would both go on.
    running?.abort();
    const pairing = new AbortController();
    running = pairing;
    const page = deps.page();
    const abort = () => pairing.abort();
    for (const event of LEAVING) page?.on(event, abort);
    try {
      await pair(appId, pairing, deps);
    } finally {
      for (const event of LEAVING) page?.off(event, abort);
      if (running === pairing) running = undefined;
    }
  });
}

async function pair(appId: string, pairing: AbortController, deps: PairingDeps) {
  const { push } = deps;
  // Without an HQ there is no use in a scan.
  const hq = await stayWithHq(deps);
  const [{ startWhatsAppPairing }, { default: encoder }] = await Promise.all([
    import("@zelk/channels"),
    import("qrcode"),
  ]);
  await startWhatsAppPairing(
    pairingCredentials(hq, appId),
    {
      onQr: (text) =>
        encoder.toDataURL(text).then(
          (picture) => pairing.signal.aborted || push(bridge.whatsappOnQr, appId, picture),
          () => pairing.abort(new Error("orvanta could not make the QR code.")),
        ),
      onLinked: () => push(bridge.whatsappOnLinked, appId),
      onError: (message) => push(bridge.whatsappOnError, appId, message),
    },
    pairing.signal,
  );
}

function pairingCredentials(
  hq: () => Promise<GatewayManagementClient>,
  appId: string,
): CredentialStore {
  const prefix = `whatsapp-auth:${appId}:`;
  return {
    // The HQ never gives a credential's value back.
    get: async () => null,
    set: async (key, value) => (await hq()).setCredential(prefix + key, value),
    delete: async (key) => (await hq()).removeCredential(prefix + key),
    list: async () =>
      (await (await hq()).listCredentials())
        .filter((name) => name.startsWith(prefix))
        .map((name) => name.slice(prefix.length)),
  };
}
