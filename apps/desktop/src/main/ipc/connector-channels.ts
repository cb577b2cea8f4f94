import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import { filledIn } from "./filled-in.ts";

/** The outside tools that agents reach through the HQ. */
export function registerConnectorChannels(
  channels: ChannelRegistry,
  deps: { hq: ActiveHq["client"]; onSignInChanged(connector: string): void },
): void {
  const { hq } = deps;
  /** Also after a failure: the HQ may have done it, and only its answer was lost. */
  const signIn = <Answer>(name: string, change: Promise<Answer>) =>
    change.finally(() => deps.onSignInChanged(name));

  channels.handle(bridge.mcpListConnectors, async () => (await hq()).mcpListServers());
  channels.handle(bridge.mcpGetConnector, async (name) => (await hq()).mcpGetServer(name));
  channels.handle(bridge.mcpAddConnector, async (config) => (await hq()).mcpAddServer(config));
  channels.handle(bridge.mcpRemoveConnector, async (name) => {
    await (await hq()).mcpRemoveServer(name);
  });
  channels.handle(bridge.mcpReconnectConnector, async (name) =>
    signIn(name, (await hq()).mcpReconnectServer(name)),
  );
  channels.handle(bridge.mcpReauthorize, async (name) =>
    signIn(name, (await hq()).mcpReauthorizeServer(name)),
  );
  channels.handle(bridge.mcpCancelAuthorization, async (name) => {
    const connector = filledIn("name", name);
    return signIn(connector, (await hq()).mcpCancelAuthorization(connector));
  });
  channels.handle(bridge.mcpGetAllowlist, async () => (await hq()).mcpGetAllowlist());
  channels.handle(bridge.mcpSetAllowlist, async (patterns) => {
    await (await hq()).mcpSetAllowlist(patterns);
  });
}
