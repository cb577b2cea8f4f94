import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { createLeftCredentials } from "../hq-connection/management/left-credentials.ts";

/** Whoever has scanned the code may be called away before the channel is named. */
const LEFT_BEHIND_MS = 60 * 60_000;
const PREFIX = "whatsapp-auth:";

/** Under it lie the keys of a linked phone, until its channel takes them over. */
export const pairingPrefix = (pairingId: string): string => `${PREFIX}${pairingId}:`;

type Hq = Pick<GatewayManagementClient, "removeCredential" | "listChannels">;

/** The keys open a private account, and without a channel nobody can see them. */
export interface WhatsAppKeys {
  /** The keys of the pairing that began last stay: its wizard may still be open. */
  onPairing(pairingId: string): void;
  /** With all of the HQ's credentials. */
  endLeftBehind(hq: Hq, keys: readonly string[]): void;
}

export function createWhatsAppKeys(): WhatsAppKeys {
  let ownPrefix: string | undefined;
  const isOwn = (key: string) => ownPrefix !== undefined && key.startsWith(ownPrefix);
  const end = createLeftCredentials<Hq>(
    LEFT_BEHIND_MS,
    async (key, hq) => isOwn(key) || hasChannel(hq),
  );
  return {
    onPairing(pairingId) {
      ownPrefix = pairingPrefix(pairingId);
    },
    endLeftBehind: (hq, keys) =>
      end(
        hq,
        keys.filter((key) => key.startsWith(PREFIX) && !isOwn(key)),
      ),
  };
}

/** An HQ may leave a channel's keys under their first names, and without them it would be cut off. */
const hasChannel = (hq: Hq): Promise<boolean> =>
  hq.listChannels().then(
    (channels) => channels.some(({ adapter }) => adapter === "whatsapp"),
    () => true,
  );
