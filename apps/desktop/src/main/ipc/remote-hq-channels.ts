import { bridge } from "../../shared/bridge-contract.ts";
import type {
  GatewayConnectionStatus,
  GatewayRelayInput,
  GatewayRelayTest,
  VpsDeployRequest,
} from "../../shared/hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerRemoteHqChannels(
  channels: ChannelRegistry,
  remoteHq: {
    test(input: GatewayRelayInput): Promise<GatewayRelayTest>;
    save(input: GatewayRelayInput): Promise<GatewayConnectionStatus>;
    deploy(request: VpsDeployRequest): Promise<GatewayConnectionStatus>;
  },
): void {
  channels.handle(bridge.gatewayConnectionTest, remoteHq.test);
  channels.handle(bridge.gatewayConnectionSaveRelay, remoteHq.save);
  channels.handle(bridge.gatewayDeployVps, remoteHq.deploy);
}
