import type {
  RecoveryProgress,
  RecoveryResult,
  StoreLockReason,
  StoreRecovery,
} from "../../../../shared/setup.ts";
import { singleFlight } from "../../../../shared/single-flight.ts";
import { readRecoveryJournal } from "./journal.ts";
import { type UnlockDeps, unlock } from "./unlock.ts";

/** The way out of a locked store. One unlock runs at a time. */
export interface SecretStoreRecovery {
  /** Joins an unlock that runs. */
  recover(): Promise<RecoveryResult>;
  /** An unlock was begun and isn't finished. */
  pending(): Promise<boolean>;
  /** Finishes such a one. Never fails. */
  resume(): Promise<void>;
  /** At a launch the account step comes before the page knows who is signed in. Never fails. */
  afterSignIn(): Promise<void>;
  /** What the recovery's screens show; null when they aren't needed. */
  status(): Promise<{ readonly reason: StoreLockReason; readonly recovery: StoreRecovery } | null>;
  /** The HQ that is known to be the account's while no store holds its identity. */
  checkedHq(): Promise<{ readonly gatewayId: string } | null>;
}

export function createSecretStoreRecovery(deps: UnlockDeps): SecretStoreRecovery {
  const { lock } = deps;
  const readJournal = () => readRecoveryJournal(deps.storeDir);
  /** Of the latest run. */
  let shown: StoreRecovery = {};

  const progress = (step: RecoveryProgress) => {
    shown = { progress: step };
    deps.progress(step);
  };

  const recover = singleFlight(async (): Promise<RecoveryResult> => {
    shown = {};
    const from = (await readJournal()) ?? lock.reason;
    if (!from) return { ok: true };
    const result = await unlock({ ...deps, progress }, from);
    const isKept = !result.ok && (result.step === "stop" || result.step === "start");
    if (isKept) shown = { ...shown, failure: result };
    return result;
  });

  const pending = async () => (await readJournal()) !== null;

  async function resume(): Promise<void> {
    if (!(await pending())) return;
    await recover().catch((error) =>
      console.error("[km] secure store recovery did not finish:", error),
    );
  }

  return {
    recover,
    pending,
    resume,

    async afterSignIn() {
      await Promise.allSettled([recover.running()]);
      if (!lock.reason && (await readJournal())?.phase === "account") await resume();
    },

    async status() {
      const journal = await readJournal();
      // What is left then needs no screen.
      if (journal?.phase === "account" && !lock.reason) return null;
      const isRunning = recover.running() !== undefined && shown.progress !== undefined;
      if (!journal)
        return isRunning && lock.reason ? { reason: lock.reason, recovery: shown } : null;
      const next = { progress: { step: journal.phase, waiting: false } };
      return { reason: journal.reason, recovery: isRunning || shown.failure ? shown : next };
    },

    async checkedHq() {
      const gatewayId = (await readJournal())?.gatewayId;
      return gatewayId ? { gatewayId } : null;
    },
  };
}
