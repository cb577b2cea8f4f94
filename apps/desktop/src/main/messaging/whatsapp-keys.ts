import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { createLeftCredentials } from "../hq-connection/management/left-credentials.ts";

/** After the scan the user may be called away before naming the channel. */
const LEFT_BEHIND_MS = 60 * 60_000;
const PREFIX = "whatsapp-auth:";

/** The names of a linked phone's keys begin with this until its channel takes them over. */
export const pairingPrefix = (pairingId: string): string => `${PREFIX}${pairingId}:`;

type Hq = Pick<GatewayManagementClient, "removeCredential" | "listChannels">;

/** Ends the keys of phones without a channel: they open a private account, and nobody sees them. */
export function createWhatsAppKeys() {
  let ownPrefix: string | undefined;
  const isOwn = (key: string) => ownPrefix !== undefined && key.startsWith(ownPrefix);
  const end = createLeftCredentials<Hq>(
    LEFT_BEHIND_MS,
    async (key, hq) => isOwn(key) || hasChannel(hq),
  );
  return {
    /** The keys of the pairing that began last stay: its wizard may still be open. */
    onPairing(pairingId: string): void {
      ownPrefix = pairingPrefix(pairingId);
    },
    /** `keys` names all of the HQ's credentials. */
    endLeftBehind: (hq: Hq, keys: readonly string[]): void =>
      end(
        hq,
        keys.filter((key) => key.startsWith(PREFIX) && !isOwn(key)),
      ),
  };
}

/** A channel's keys may still have their first names, and it would be cut off without them. */
const hasChannel = (hq: Hq): Promise<boolean> =>
  hq.listChannels().then(
    (channels) => channels.some(({ adapter }) => adapter === "whatsapp"),
    () => true,
  );
