import type { BuildInfo } from "../../shared/app.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerAppChannels(
  channels: ChannelRegistry,
  deps: { build: BuildInfo; pickFolder: () => Promise<string | null> },
): void {
  channels.handle(bridge.getVersion, () => deps.build.version);
  channels.handle(bridge.getBuildInfo, () => deps.build);
  channels.handle(bridge.dialogOpenDirectory, deps.pickFolder);
}
