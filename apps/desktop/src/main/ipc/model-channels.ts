import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerModelChannels(
  channels: ChannelRegistry,
  { hq }: { hq(): Promise<GatewayManagementClient> },
): void {
  channels.handle(bridge.modelsList, async () => (await hq()).listModels());
  channels.handle(bridge.modelsRefresh, async () => (await hq()).refreshModels());
  channels.handle(bridge.modelsDebug, async () => (await hq()).debugModels());
}
