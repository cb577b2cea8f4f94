import type { EventEmitter } from "node:events";
import type { CredentialStore } from "@zelk/channels";
import { bridge } from "../../shared/bridge-contract.ts";
import { type AskSameHq, type HqInUse, stayWithHq } from "../hq-connection/active-hq/same-hq.ts";
import { failureSentence } from "../hq-connection/management/told-failure.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import { pairingPrefix } from "../messaging/whatsapp-keys.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

interface PairingDeps extends HqInUse {
  /** The main window's page, the only one that may call. */
  page(): Pick<EventEmitter, "on" | "off"> | undefined;
  push: PushToPage;
  onPairing(pairingId: string): void;
}

/** Each of these means that the wizard is no longer there. */
const LEAVING = ["did-navigate-in-page", "did-navigate", "destroyed"];

const UNUSED_DEVICE = "If your phone lists a new linked device, log it out there.";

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
    deps.onPairing(appId);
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
  const askHq = await stayWithHq(deps, pairing.signal);
  const [{ startWhatsAppPairing }, { drawQrCode }] = await Promise.all([
    import("@zelk/channels"),
    import("../../shared/qr-code.ts"),
  ]);
  await startWhatsAppPairing(
    pairingCredentials(askHq, appId),
    {
      onQr(text) {
        const picture = drawQrCode(text);
        if (!picture) pairing.abort(new Error("orvanta could not make the QR code."));
        else if (!pairing.signal.aborted) push(bridge.whatsappOnQr, appId, picture);
      },
      onLinked: () => push(bridge.whatsappOnLinked, appId),
      onError: (message) => push(bridge.whatsappOnError, appId, message),
    },
    pairing.signal,
  );
}

function pairingCredentials(askHq: AskSameHq, appId: string): CredentialStore {
  const prefix = pairingPrefix(appId);
  /** By now the phone has linked a device, which nobody can use if its keys are lost. */
  const ask: AskSameHq = (request) =>
    askHq(request).catch((error: unknown) => {
      throw new Error(`${failureSentence(error)} ${UNUSED_DEVICE}`, { cause: error });
    });
  return {
    // The HQ never gives a credential's value back.
    get: async () => null,
    set: (key, value) => ask((hq) => hq.setCredential(prefix + key, value)),
    delete: (key) => ask((hq) => hq.removeCredential(prefix + key)),
    list: async () =>
      (await ask((hq) => hq.listCredentials()))
        .filter((name) => name.startsWith(prefix))
        .map((name) => name.slice(prefix.length)),
  };
}
