import { bridge } from "../../shared/bridge-contract.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import type { DirectHq } from "./direct-hq.ts";

export function registerPluginChannels(channels: ChannelRegistry, directHq: DirectHq): void {
  const hq = () => directHq("Plugins API");
  const { plugins } = bridge;
  channels.handle(plugins.list, async () => (await hq()).plugins());
  channels.handle(plugins.setState, async (name, patch) =>
    (await hq()).setPluginState(name, patch),
  );
  channels.handle(plugins.install, async (request) => (await hq()).installPlugin(request));
  channels.handle(plugins.remove, async (name) => (await hq()).removePlugin(name));
  channels.handle(plugins.reload, async () => (await hq()).reloadPlugins());
  channels.handle(plugins.runtime, async () => (await hq()).runtimePlugins());
}
