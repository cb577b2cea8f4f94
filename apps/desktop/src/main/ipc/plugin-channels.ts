import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerPluginChannels(channels: ChannelRegistry, hq: ActiveHq["client"]): void {
  const { plugins } = bridge;
  channels.handle(plugins.list, async () => (await hq()).pluginsList());
  channels.handle(plugins.setState, async (name, patch) =>
    (await hq()).pluginSetState(name, patch),
  );
  channels.handle(plugins.install, async (request) => (await hq()).pluginInstall(request));
  channels.handle(plugins.remove, async (name) => (await hq()).pluginRemove(name));
  channels.handle(plugins.reload, async () => (await hq()).pluginReload());
  channels.handle(plugins.runtime, async () => (await hq()).runtimePlugins());
}
