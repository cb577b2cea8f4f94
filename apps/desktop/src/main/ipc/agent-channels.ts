import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerAgentChannels(
  channels: ChannelRegistry,
  deps: {
    hq(): Promise<GatewayManagementClient>;
    /** The tray shows how many agents there are. */
    onAgentsCounted(count: number): void;
  },
): void {
  const { hq } = deps;
  channels.handle(bridge.agentsList, async () => {
    const agents = await (await hq()).listAgents();
    deps.onAgentsCounted(agents.length);
    return agents;
  });
  channels.handle(bridge.agentsGet, async (id) => (await hq()).getAgent(id));
  channels.handle(bridge.agentsCreate, async (config) => (await hq()).createAgent(config));
  channels.handle(bridge.agentsUpdate, async (id, patch) => (await hq()).updateAgent(id, patch));
  channels.handle(bridge.agentsRemove, async (id) => (await hq()).removeAgent(id));
  channels.handle(bridge.agentsDisable, async (id) => (await hq()).disableAgent(id));
  channels.handle(bridge.agentsEnable, async (id) => (await hq()).enableAgent(id));
}
