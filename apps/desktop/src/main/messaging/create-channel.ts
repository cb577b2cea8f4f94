import type { ChannelConfig } from "../../shared/integrations.ts";
import type { GatewayManagementClient } from "../hq-connection/management/management-client.ts";

/** Addresses fold the dots, and the wizards' pages, in any case, win over a channel's own page. */
const UNREACHABLE_NAMES = ["", ".", "..", "new-telegram", "new-whatsapp"];

/** The app's token goes among the HQ's credentials, never into the channel's own record. */
export async function createGatewayChannel(
  hq: GatewayManagementClient,
  config: ChannelConfig,
): Promise<void> {
  const { name, adapter, token, globalDenyList = [], routing, whatsappPairingId } = config;
  if (UNREACHABLE_NAMES.includes(name.trim().toLowerCase())) {
    throw new Error(`"${name}" can't be the name of a connection. Choose another name.`);
  }
  // The HQ refuses a taken name too, but by then the working bot's token would be overwritten.
  if ((await hq.channelNames()).includes(name)) {
    throw new Error(`A connection named "${name}" already exists. Choose another name.`);
  }
  if (token) await hq.setCredential(`channel:${name}:token`, token);
  const pairing = whatsappPairingId ? { whatsappPairingId } : {};
  await hq.registerChannel({ name, adapter, globalDenyList, routing, ...pairing });
}
