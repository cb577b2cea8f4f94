import type { LocalHq } from "../../hq-connection/active-hq/active-hq.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { HqUnreachableError } from "../../lib/transport-failure.ts";
import { isKeychainTimeout } from "../keychain/keychain-timeout.ts";
import type { StartGate } from "../start-gate.ts";
import type { CrashRestart } from "../watch/crash-restart.ts";
import type { GatewaySupervisor } from "./gateway-supervisor.ts";
import { HqNotReadyError } from "./operation.ts";
import { describeHqStartError } from "./start-error.ts";

/** The HQ of this computer as the other services reach it: nobody starts it past the gate. */
export interface GuardedHq extends LocalHq {
  /** Starts or adopts it, for somebody who asked for that. */
  start(): Promise<GatewayManagementClient>;
  restart(): Promise<GatewayManagementClient>;
  /** Why only a person starts it now; null while it runs, or comes back by itself. */
  stoppedFor(): string | null;
}

export function createLocalHq(
  supervisor: GatewaySupervisor,
  gate: StartGate,
  crashRestart: Pick<CrashRestart, "isInCharge" | "givenUpFor"> = NO_CRASH,
): GuardedHq {
  /** Of the last start. When another one would hardly do better, it is final. */
  let failure: { readonly told: Error; readonly isFinal: boolean } | undefined;

  async function attempt(run: () => Promise<GatewayManagementClient>) {
    gate.assertHqMayStart();
    try {
      const client = await run();
      failure = undefined;
      return client;
    } catch (error) {
      const mayPass = error instanceof HqNotReadyError || isKeychainTimeout(error);
      const told = describeHqStartError(error);
      failure = { told, isFinal: !mayPass };
      throw told;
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
      const isLeftAlone = crashRestart.isInCharge() || failure?.isFinal;
      if (!isLeftAlone || (await supervisor.getState())) return start();
      gate.assertHqMayStart();
      throw failure?.told ?? new HqUnreachableError();
    },
    start,
    restart: () => attempt(() => supervisor.restart()),
    stoppedFor() {
      if (crashRestart.isInCharge()) return crashRestart.givenUpFor();
      return failure?.isFinal ? failure.told.message : null;
    },
  };
}

const NO_CRASH = { isInCharge: () => false, givenUpFor: () => null };
