import type { LocalHq } from "../../hq-connection/active-hq/active-hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { HqUnreachableError } from "../../lib/transport-failure.ts";
import { isKeychainTimeout } from "../keychain/keychain-timeout.ts";
import type { StartGate } from "../start-gate.ts";
import type { GatewaySupervisor } from "./gateway-supervisor.ts";
import { HqNotReadyError } from "./operation.ts";
import { describeHqStartError } from "./start-error.ts";

/** The HQ of this computer as the other services reach it: nobody starts it past the gate. */
export interface GuardedHq extends LocalHq {
  /** Starts or adopts it, for somebody who asked for that. */
  start(): Promise<GatewayManagementClient>;
  restart(): Promise<GatewayManagementClient>;
  /** Why it takes a hand to start it, if it does. */
  stoppedFor(): string | null;
}

export function createLocalHq(
  supervisor: GatewaySupervisor,
  gate: StartGate,
  /** It ended by itself, and no read starts it again. */
  isLeftAlone = () => false,
): GuardedHq {
  /** Why the last start failed, and whether another one may do better. */
  let failure: Error | undefined;
  let mayPass = false;

  async function attempt(run: () => Promise<GatewayManagementClient>) {
    gate.assertHqMayStart();
    try {
      const client = await run();
      failure = undefined;
      return client;
    } catch (error) {
      mayPass = error instanceof HqNotReadyError || isKeychainTimeout(error);
      failure = new HqUnreachableError(describeHqStartError(error), { cause: error });
      throw failure;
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
      const obstacle = isLeftAlone() ? (failure ?? new HqUnreachableError()) : !mayPass && failure;
      if (!obstacle || (await supervisor.getState())) return start();
      gate.assertHqMayStart();
      throw obstacle;
    },
    start,
    restart: () => attempt(() => supervisor.restart()),
    stoppedFor: () => (failure && !mayPass ? failure.message : null),
  };
}
