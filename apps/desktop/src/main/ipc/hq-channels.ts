import type { HqConnection } from "../hq-connection/hq-connection.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { registerAgentChannels } from "./agent-channels.ts";
import { registerBrowserChannels } from "./browser-channels.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import { registerChatChannels } from "./chat-channels.ts";
import { registerConnectorChannels } from "./connector-channels.ts";
import { registerCredentialChannels } from "./credential-channels.ts";
import { registerMessageSettingsChannels } from "./message-settings-channels.ts";
import { registerMessagingChannels } from "./messaging-channels.ts";
import { registerModelChannels } from "./model-channels.ts";
import { registerPluginChannels } from "./plugin-channels.ts";
import { registerSkillChannels } from "./skill-channels.ts";
import { registerSubagentChannels } from "./subagent-channels.ts";
import { registerWorkChannels } from "./work-channels.ts";

/** Every channel whose work is done by the active HQ. */
export function registerHqChannels(
  channels: ChannelRegistry,
  connection: HqConnection,
  deps: {
    onAgentsCounted(count: number): void;
    onSignInChanged(connector: string): void;
    saveCredential(hq: GatewayManagementClient, key: string, value: string): Promise<void>;
    onCredentialsListed(hq: GatewayManagementClient, keys: readonly string[]): void;
  },
): void {
  const { activeHq, browserView } = connection;
  const hq = activeHq.client;
  const { hasLongHorizonWork } = activeHq;

  registerChatChannels(channels, connection);
  registerBrowserChannels(channels, { hq, browserView });
  registerAgentChannels(channels, { hq, onAgentsCounted: deps.onAgentsCounted });
  registerWorkChannels(channels, { hq, hasLongHorizonWork });
  registerMessagingChannels(channels, { hq });
  registerCredentialChannels(channels, { ...deps, hq });
  registerModelChannels(channels, { hq });
  registerSkillChannels(channels, hq);
  registerMessageSettingsChannels(channels, hq);
  registerSubagentChannels(channels, hq);
  registerConnectorChannels(channels, { hq, onSignInChanged: deps.onSignInChanged });
  registerPluginChannels(channels, hq);
}
