import { bridge } from "../../shared/bridge-contract.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { Companion } from "../window/companion-window.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerCompanionChannels(
  channels: ChannelRegistry,
  companion: Companion,
  settings: Pick<SettingsStore, "get" | "set">,
): void {
  channels.handle(bridge.companionSetVisible, (visible) =>
    companion.setCompanionVisible(visible, settings),
  );
  channels.on(bridge.companionPublishPet, companion.forwardPet);
  channels.onCompanion(bridge.companionHide, () => companion.sendCompanionCommand("hide"));
}
