import type { LocalHq } from "../../hq-connection/active-hq/active-hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/management-client.ts";
import type { StartGate } from "../start-gate.ts";
import type { GatewaySupervisor } from "./gateway-supervisor.ts";

/** The HQ of this computer as the other services reach it: nobody starts it past the gate. */
export interface GuardedHq extends LocalHq {
  /** Starts or adopts it. */
  start(): Promise<GatewayManagementClient>;
  restart(): Promise<GatewayManagementClient>;
}

export function createLocalHq(supervisor: GatewaySupervisor, gate: StartGate): GuardedHq {
  return {
    ports: () => supervisor.getState(),
    managementToken: async () => (await supervisor.getGatewayToken()) ?? undefined,
    chatToken: async () => (await supervisor.getChatToken()) ?? undefined,
    running: () => supervisor.getClient(),
    async start() {
      gate.assertHqMayStart();
      return supervisor.ensureRunning();
    },
    async restart() {
      gate.assertHqMayStart();
      return supervisor.restart();
    },
  };
}
