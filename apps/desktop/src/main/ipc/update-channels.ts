import { bridge } from "../../shared/bridge-contract.ts";
import type { ReadyUpdate } from "../update/ready-update.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerUpdateChannels(channels: ChannelRegistry, update: ReadyUpdate): void {
  channels.handle(bridge.updateReadyVersion, update.updateReadyVersion);
  channels.handle(bridge.updateRestart, update.confirmRestartForUpdate);
}
