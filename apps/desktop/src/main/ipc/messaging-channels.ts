import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { createGatewayChannel } from "../messaging/create-channel.ts";
import { readTelegramApi, verifyTelegramToken } from "../messaging/telegram-token.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** The messaging apps through which people reach the agents. */
export function registerMessagingChannels(
  channels: ChannelRegistry,
  { hq }: { hq(): Promise<GatewayManagementClient> },
): void {
  channels.handle(bridge.channelsList, async () => (await hq()).listChannels());
  channels.handle(bridge.channelsGet, async (name) => (await hq()).getChannel(name));
  channels.handle(bridge.channelsCreate, async (config) =>
    createGatewayChannel(await hq(), config),
  );
  channels.handle(bridge.channelsUpdate, async (name, patch) =>
    (await hq()).updateChannel(name, patch),
  );
  channels.handle(bridge.channelsRemove, async (name) => (await hq()).removeChannel(name));
  channels.handle(bridge.channelsVerifyTelegramToken, (token) =>
    verifyTelegramToken(readTelegramApi(process.env), token),
  );
}
