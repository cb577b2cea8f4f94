import { bridge } from "../../shared/bridge-contract.ts";
import type { SettingsStore } from "../hq-lifecycle/settings/settings-store.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerSettingsChannels(channels: ChannelRegistry, settings: SettingsStore): void {
  channels.handle(bridge.settingsGet, settings.get);
  channels.handle(bridge.settingsSet, settings.set);
}
