import { bridge } from "../../shared/bridge-contract.ts";
import { PAGE_SETTINGS } from "../../shared/settings.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerSettingsChannels(
  channels: ChannelRegistry,
  settings: Pick<SettingsStore, "get" | "set">,
): void {
  channels.handle(bridge.settingsGet, settings.get);
  channels.handle(bridge.settingsSet, (patch) => {
    // The same file holds the address to which a remote HQ's keys are sent.
    const other = Object.keys(patch).find((key) => !PAGE_SETTINGS.some((name) => name === key));
    if (other) throw new Error(`A page can't set "${other}".`);
    return settings.set(patch);
  });
}
