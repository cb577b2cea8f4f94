import type { RecoveryProgress, RecoveryResult, StoreRecovery } from "../../../../shared/setup.ts";
import { singleFlight } from "../../../../shared/single-flight.ts";
import { readRecoveryJournal } from "./journal.ts";
import { type UnlockDeps, unlock } from "./unlock.ts";

export type SecretStoreRecovery = ReturnType<typeof createSecretStoreRecovery>;

/** The way out of a locked store. One unlock runs at a time. */
export function createSecretStoreRecovery(deps: UnlockDeps) {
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
    /** Joins an unlock that runs. */
    recover,
    /** An unlock was begun and isn't finished. */
    pending,
    /** Finishes such a one. Never fails. */
    resume,

    /** At a launch the account step comes before the page knows who is signed in. Never fails. */
    async afterSignIn() {
      await Promise.allSettled([recover.running()]);
      if (!lock.reason && (await readJournal())?.phase === "account") await resume();
    },

    /** What the recovery's screens show; null when they aren't needed. */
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

    /** The HQ that is known to be the account's while no store holds its identity. */
    async checkedHq() {
      const gatewayId = (await readJournal())?.gatewayId;
      return gatewayId ? { gatewayId } : null;
    },
  };
}
