import { bridge } from "../../shared/bridge-contract.ts";
import type {
  DeploymentStatus,
  GatewayConnectionStatus,
  GatewayRelayInput,
  GatewayRelayTest,
  VpsDeployRequest,
} from "../../shared/hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** What a choice leads to; null when another one was made meanwhile. */
type Chosen = Promise<GatewayConnectionStatus | null>;

export function registerHqChoiceChannels(
  channels: ChannelRegistry,
  hqChoice: {
    useLocal(): Chosen;
    test(input: GatewayRelayInput): Promise<GatewayRelayTest>;
    save(input: GatewayRelayInput): Chosen;
    deploy(request: VpsDeployRequest): Promise<void>;
    deployment(): Promise<DeploymentStatus | null>;
    deploymentEnd(): Promise<void>;
    useDeployed(): Chosen;
    keep(): void;
  },
): void {
  channels.handle(bridge.gatewayConnectionUseLocal, hqChoice.useLocal);
  channels.handle(bridge.gatewayConnectionTest, hqChoice.test);
  channels.handle(bridge.gatewayConnectionSaveRelay, hqChoice.save);
  channels.handle(bridge.gatewayDeployVps, hqChoice.deploy);
  channels.handle(bridge.gatewayDeployment, hqChoice.deployment);
  channels.handle(bridge.gatewayDeploymentEnd, hqChoice.deploymentEnd);
  channels.handle(bridge.gatewayUseDeployed, hqChoice.useDeployed);
  channels.handle(bridge.gatewayConnectionKeep, hqChoice.keep);
}
