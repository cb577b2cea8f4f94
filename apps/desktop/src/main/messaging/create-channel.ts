import { channelNameFault } from "../../shared/channel-names.ts";
import type { ChannelConfig } from "../../shared/integrations.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";

/** The app's token goes among the HQ's credentials, never into the channel's own record. */
export async function createGatewayChannel(
  hq: GatewayManagementClient,
  config: ChannelConfig,
): Promise<void> {
  const { name, adapter, token, globalDenyList = [], routing, whatsappPairingId } = config;
  // The HQ refuses a taken name too, but by then the working bot's token would be overwritten.
  const fault = channelNameFault(name, await hq.channelNames());
  if (fault) throw new Error(fault);
  if (token) await hq.setCredential(`channel:${name}:token`, token);
  const pairing = whatsappPairingId ? { whatsappPairingId } : {};
  await hq.registerChannel({ name, adapter, globalDenyList, routing, ...pairing });
}
