import { bridge } from "../../shared/bridge-contract.ts";
import type { ChannelConfig } from "../../shared/integrations.ts";
import type { GatewayManagementClient } from "../hq-connection/management/management-client.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** The messaging apps through which people reach the agents. */
export function registerMessagingChannels(
  channels: ChannelRegistry,
  { hq }: { hq(): Promise<GatewayManagementClient> },
): void {
  channels.handle(bridge.channelsList, async () => (await hq()).listChannels());
  channels.handle(bridge.channelsGet, async (name) => (await hq()).getChannel(name));
  channels.handle(bridge.channelsCreate, async (config) => createChannel(await hq(), config));
  channels.handle(bridge.channelsUpdate, async (name, patch) =>
    (await hq()).updateChannel(name, patch),
  );
  channels.handle(bridge.channelsRemove, async (name) => (await hq()).removeChannel(name));
}

/** The app's token goes among the HQ's credentials, never into the channel's own record. */
async function createChannel(hq: GatewayManagementClient, config: ChannelConfig): Promise<void> {
  const { name, adapter, token, globalDenyList = [], routing, whatsappPairingId } = config;
  if (token) await hq.setCredential(`channel:${name}:token`, token);
  const pairing = whatsappPairingId ? { whatsappPairingId } : {};
  await hq.registerChannel({ name, adapter, globalDenyList, routing, ...pairing });
}
