import type { LocalHq } from "../../hq-connection/active-hq/active-hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { HqUnreachableError } from "../../lib/transport-failure.ts";
import { isKeychainTimeout } from "../keychain/keychain-timeout.ts";
import type { StartGate } from "../start-gate.ts";
import type { GatewaySupervisor } from "./gateway-supervisor.ts";
import { HqNotReadyError } from "./operation.ts";

/** The HQ of this computer as the other services reach it: nobody starts it past the gate. */
export interface GuardedHq extends LocalHq {
  /** Starts or adopts it, for somebody who asked for that. */
  start(): Promise<GatewayManagementClient>;
  restart(): Promise<GatewayManagementClient>;
}

export function createLocalHq(
  supervisor: GatewaySupervisor,
  gate: StartGate,
  /** It ended by itself and is being started again. */
  isComingBack = () => false,
): GuardedHq {
  /** Why the last start failed, if another one will hardly do better. */
  let failure: unknown;

  async function attempt(run: () => Promise<GatewayManagementClient>) {
    gate.assertHqMayStart();
    try {
      const client = await run();
      failure = undefined;
      return client;
    } catch (error) {
      const mayPass = error instanceof HqNotReadyError || isKeychainTimeout(error);
      if (!mayPass) failure = error;
      throw error;
    }
  }

  const start = () => attempt(() => supervisor.ensureRunning());

  return {
    ports: () => supervisor.getState(),
    managementToken: async () => (await supervisor.getGatewayToken()) ?? undefined,
    chatToken: async () => (await supervisor.getChatToken()) ?? undefined,
    running: () => supervisor.getClient(),
    // The pages read all the time, and would start a broken HQ over and over.
    async client() {
      const obstacle = failure ?? (isComingBack() ? new HqUnreachableError() : undefined);
      if (!obstacle || (await supervisor.getState())) return start();
      gate.assertHqMayStart();
      throw obstacle;
    },
    start,
    restart: () => attempt(() => supervisor.restart()),
  };
}
