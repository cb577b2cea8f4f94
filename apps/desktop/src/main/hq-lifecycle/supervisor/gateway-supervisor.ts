import type { HqVersionStatus } from "../../../shared/hq.ts";
import { singleFlight } from "../../../shared/single-flight.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { isKeychainTimeout } from "../../lib/failures.ts";
import { holdsHq } from "../data-home/hq-folders.ts";
import type { IssuedGateway } from "../keychain/keychain-store.ts";
import { type PortsFile, servingHq } from "../process/running-files.ts";
import { chatTokenRotationDue } from "./chat-token.ts";
import { localClient } from "./hq-client.ts";
import {
  chatToken,
  createHqContext,
  type HqContext,
  issuedGateway,
  managementToken,
  noteKeychainWait,
  type SupervisorOptions,
} from "./hq-context.ts";
import { type Operation, operationUntil } from "./operation.ts";
import { startHq } from "./start.ts";
import { readStartSecrets } from "./start-secrets.ts";
import { recordedHqGone, type SilentHq, stopForRestart, stopHq } from "./stop.ts";

/** How long an HQ that has proven itself needn't do so again. */
const PROOF_MS = 30_000;

/**
 * Keeps one HQ running for its folder. Starts and restarts share one slot: a start joins whatever
 * runs there, a restart queues behind it. A stop waits for neither and ends both.
 */
export class GatewaySupervisor {
  readonly #hq: HqContext;
  readonly #stop = singleFlight(() => stopHq(this.#hq));
  /** Stopped until the next start. What is in the slot then may still wait for an answer. */
  #untilStop = new AbortController();
  #slot: Promise<GatewayManagementClient> | undefined;
  /** The client of an HQ that has just proven itself and wasn't stopped or ended since. */
  #proven: () => GatewayManagementClient | undefined = () => undefined;

  constructor(options: SupervisorOptions) {
    this.#hq = createHqContext(options);
  }

  /** Adopts or starts the HQ and answers its client once it is verified. */
  async ensureRunning(): Promise<GatewayManagementClient> {
    const proven = (this.#untilStop.signal.aborted ? undefined : this.#slot) ?? this.#proven();
    return proven ?? this.#occupy((run) => startHq(this.#hq, run, { replacesOlder: true }));
  }

  restart(silentHq: SilentHq = "spared"): Promise<GatewayManagementClient> {
    return this.#occupy(async (run) => {
      this.#hq.failedUpdate = undefined;
      // A keychain that refuses, or doesn't answer, must not cost the HQ that runs.
      const secrets = await readStartSecrets(this.#hq, run);
      await stopForRestart(this.#hq, run, { bearer: secrets.management, silentHq });
      return startHq(this.#hq, run, { replacesOlder: true, secrets });
    });
  }

  stop(): Promise<void> {
    this.#untilStop.abort();
    return this.#stop();
  }

  /** Starts nothing and asks nobody. */
  async getClient(): Promise<GatewayManagementClient | null> {
    const ports = await this.getPorts();
    const token = ports && (await this.getGatewayToken());
    return token ? localClient(this.#hq, ports.managementPort, token) : null;
  }

  /** Where the HQ listens, for as long as its own process is there. */
  getPorts(): Promise<PortsFile | null> {
    return servingHq(this.#hq.folder.dir);
  }

  getGatewayToken(): Promise<string | null> {
    return managementToken(this.#hq);
  }

  getChatToken(): Promise<string | null> {
    return chatToken(this.#hq);
  }

  getIssuedGateway(): Promise<IssuedGateway | null> {
    return issuedGateway(this.#hq);
  }

  chatTokenRotationDue(): Promise<boolean> {
    return chatTokenRotationDue(this.#hq);
  }

  /** Whether the HQ ended or lost its folder while nobody here was at work on it. */
  async localHqGone(): Promise<boolean> {
    if (this.#slot || this.#stop.running()) return false;
    if (!(await holdsHq(this.#hq.folder.dir))) return true;
    // An HQ that could not even be launched has no process id.
    return !this.#hq.child?.process.pid && recordedHqGone(this.#hq);
  }

  /** What the HQ last said of its version. */
  get versionStatus(): HqVersionStatus | null {
    const { observed } = this.#hq;
    return observed ? { ...observed.status } : null;
  }

  /** The last start ended because the keychain didn't answer. */
  get waitingForKeychain(): boolean {
    return this.#hq.waitsForKeychain;
  }

  #occupy(
    work: (run: Operation) => Promise<GatewayManagementClient>,
  ): Promise<GatewayManagementClient> {
    if (this.#untilStop.signal.aborted) this.#untilStop = new AbortController();
    const stop = this.#untilStop.signal;
    const run = operationUntil(stop);
    this.#proven = () => undefined;
    const prove = (client: GatewayManagementClient) => {
      const { pid = 0 } = this.#hq.observed ?? {};
      const until = performance.now() + PROOF_MS;
      const counts = () =>
        !stop.aborted && performance.now() < until && this.#hq.killer.isAlive(pid);
      this.#proven = () => (counts() ? client : undefined);
      return client;
    };
    const occupied = this.#afterEarlier(run, work)
      .then(prove)
      .finally(() => {
        if (this.#slot === occupied) this.#slot = undefined;
      });
    this.#slot = occupied;
    return occupied;
  }

  async #afterEarlier<T>(run: Operation, work: (run: Operation) => Promise<T>): Promise<T> {
    this.#hq.waitsForKeychain = false;
    try {
      await run.wait(Promise.allSettled([this.#slot, this.#stop.running()]));
      return await work(run);
    } catch (error) {
      if (isKeychainTimeout(error)) noteKeychainWait(this.#hq);
      throw error;
    }
  }
}
