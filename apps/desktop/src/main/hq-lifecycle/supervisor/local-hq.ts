import { singleFlight } from "../../../shared/single-flight.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { isKeychainRefusal } from "../../hq-connection/management/told-failure.ts";
import { HqUnreachableError, isKeychainTimeout } from "../../lib/failures.ts";
import type { StartGate } from "../start-gate.ts";
import type { CrashRestart } from "./crash-restart.ts";
import type { GatewaySupervisor } from "./gateway-supervisor.ts";
import { HqNotReadyError } from "./operation.ts";
import { describeHqStartError } from "./start-error.ts";

export type GuardedHq = ReturnType<typeof createLocalHq>;

/** The HQ of this computer as the other services reach it: nobody starts it past the gate. */
export function createLocalHq(
  supervisor: GatewaySupervisor,
  gate: StartGate,
  {
    isInUse = async () => true,
    onBack = async () => undefined,
    crashRestart = { isInCharge: () => false, givenUpFor: () => null },
  }: {
    readonly isInUse?: () => Promise<boolean>;
    /** It was started or restarted unasked. */
    readonly onBack?: () => Promise<void>;
    readonly crashRestart?: Pick<CrashRestart, "isInCharge" | "givenUpFor">;
  } = {},
) {
  /** Of the last start. When another one would hardly do better, it is final. */
  let failure: { readonly told: Error; readonly isFinal: boolean } | undefined;

  /** Somebody was asked to open the keychain since the last start, or for it, and didn't. */
  let refusal: Error | undefined;

  /** Only who starts the HQ himself is asked again. */
  function assertKeychainOpen(): void {
    if (refusal) throw refusal;
  }

  /** Nobody is asked for the same twice at once. */
  const chatToken = singleFlight(() => supervisor.getChatToken());
  async function unlessRefused(read: () => Promise<string | null>) {
    assertKeychainOpen();
    try {
      return await read();
    } catch (error) {
      if (isKeychainRefusal(error)) refusal = describeHqStartError(error);
      throw error;
    }
  }

  async function attempt(run: () => Promise<GatewayManagementClient>) {
    gate.assertHqMayStart();
    try {
      const client = await run();
      failure = undefined;
      refusal = undefined;
      return client;
    } catch (error) {
      const mayPass = error instanceof HqNotReadyError || isKeychainTimeout(error);
      const told = describeHqStartError(error);
      failure = { told, isFinal: !mayPass };
      throw told;
    }
  }

  const start = () =>
    attempt(async () => {
      const client = await supervisor.ensureRunning();
      // Whoever lets orvanta have one key only is told of it here, where one can try again.
      await chatToken();
      return client;
    }).catch((error: Error) => {
      refusal = isKeychainRefusal(error.cause) ? error : undefined;
      throw error;
    });
  const restart = () => attempt(() => supervisor.restart());
  const unasked = (run: typeof start) => async () => {
    if (!(await isInUse())) return null;
    assertKeychainOpen();
    const client = await run();
    await onBack();
    return client;
  };

  return {
    ports: () => supervisor.getPorts(),
    managementToken: () => unlessRefused(() => supervisor.getGatewayToken()),
    chatToken: () => unlessRefused(chatToken),
    /** Starts nothing. */
    running: () => supervisor.getClient(),
    // The pages read all the time, and would start a broken HQ over and over.
    async client() {
      assertKeychainOpen();
      const isLeftAlone = crashRestart.isInCharge() || failure?.isFinal;
      if (!isLeftAlone || (await supervisor.getPorts())) return start();
      gate.assertHqMayStart();
      throw failure?.told ?? new HqUnreachableError();
    },
    /** Starts or adopts it, for somebody who asked for that. */
    start,
    restart,
    /**
     * The same for somebody who has confirmed it: also one that hangs is ended, but none that runs and
     * only couldn't be reached for want of its key.
     */
    restartAnyway: () => (refusal ? start() : attempt(() => supervisor.restart("ended"))),
    /**
     * The only door for a start that nobody asked for. Null while the user works with another HQ: this
     * one may have been stopped on purpose.
     */
    bringBack: unasked(start),
    /** The same for a restart. */
    renew: unasked(restart),
    /** Why only a person starts it now; null while it runs, or comes back by itself. */
    stoppedFor(): string | null {
      if (refusal) return refusal.message;
      if (crashRestart.isInCharge()) return crashRestart.givenUpFor();
      return failure?.isFinal ? failure.told.message : null;
    },
  };
}
