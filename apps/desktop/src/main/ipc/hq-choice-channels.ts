import type { BridgeApi } from "../../shared/bridge-api.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerHqChoiceChannels(
  channels: ChannelRegistry,
  hqChoice: {
    useLocal: BridgeApi["gatewayConnectionUseLocal"];
    test: BridgeApi["gatewayConnectionTest"];
    save: BridgeApi["gatewayConnectionSaveRelay"];
    deploy: BridgeApi["gatewayDeployVps"];
    deployment: BridgeApi["gatewayDeployment"];
    deploymentEnd: BridgeApi["gatewayDeploymentEnd"];
    useDeployed: BridgeApi["gatewayUseDeployed"];
    stay: () => void;
  },
): void {
  channels.handle(bridge.gatewayConnectionUseLocal, hqChoice.useLocal);
  channels.handle(bridge.gatewayConnectionTest, hqChoice.test);
  channels.handle(bridge.gatewayConnectionSaveRelay, hqChoice.save);
  channels.handle(bridge.gatewayDeployVps, hqChoice.deploy);
  channels.handle(bridge.gatewayDeployment, hqChoice.deployment);
  channels.handle(bridge.gatewayDeploymentEnd, hqChoice.deploymentEnd);
  channels.handle(bridge.gatewayUseDeployed, hqChoice.useDeployed);
  channels.handle(bridge.gatewayConnectionKeep, hqChoice.stay);
}
