/*
 * Replaces a secure store that can't be opened and brings the HQ back up on the new one. A run
 * from a lock reason first confirms the owner and writes the journal; a run from a journal picks
 * up at its phase. The phases go from "stop" (old folder aside, HQ down) to "start" (new store, HQ
 * up) to "account" (reconnect), and the journal goes once the account step isn't due later.
 * Expected failures travel as StepFailure and become a result in `unlock`; other errors pass
 * through to the caller.
 */
import { readdir, rename } from "node:fs/promises";
import { basename } from "node:path";
import { HQ_CREATION_FAILURE } from "../../../../shared/hq-creation-failure.ts";
import type {
  RecoveryProgress,
  RecoveryResult,
  StoreLockReason,
} from "../../../../shared/setup.ts";
import type { HqOwnership } from "../../../account/account-hqs.ts";
import { unlessMissing } from "../../../lib/files.ts";
import { quietDelay } from "../../../lib/timers.ts";
import { describeHqStartError } from "../../supervisor/start-error.ts";
import { type SecretStoreLock, secretStoreLockReason } from "../secret-store-lock.ts";
import { isSecretStoreWait } from "../store-errors.ts";
import { isPresent } from "../store-files.ts";
import { type RecoveryJournal, removeRecoveryJournal, writeRecoveryJournal } from "./journal.ts";
import type { ReconnectOutcome } from "./reconnect.ts";

const SIGN_IN_FIRST = "Sign in again first. Then orvanta can unlock this Mac.";
const OWNER_NOT_CHECKED =
  "orvanta cannot check that your account owns this HQ. Nothing changed on this Mac. Check the internet connection, then try again.";
const NO_NEW_STORE = "orvanta cannot make new secure storage on this Mac. Try again.";
const OLD_HQ_RUNS =
  "Your HQ did not stop. Try again. If it still runs, restart your Mac, then open orvanta.";

/**
 * Waits after the first three tries; later ones take LONGEST_START_WAIT_MS.
 */
const START_WAITS_MS = [5000, 15_000, 30_000];
const LONGEST_START_WAIT_MS = 60_000;

const LOG = "[km] secure store recovery:";

export interface UnlockDeps {
  readonly storeDir: string;
  readonly lock: SecretStoreLock;
  /** The HQ whose owner must be confirmed; none where there is nothing to take over. */
  readonly hqToCheck: () => Promise<string | null>;
  readonly owner: (gatewayId: string) => Promise<HqOwnership>;
  readonly createStore: () => Promise<void>;
  readonly hq: {
    stop(): Promise<void>;
    stopped(): Promise<boolean>;
    /** Gives it new keys. */
    start(): Promise<unknown>;
  };
  readonly reconnect: (gatewayId: string) => Promise<ReconnectOutcome>;
  readonly noticePhones: () => Promise<void>;
  readonly refreshConnection: () => Promise<void>;
  readonly progress: (progress: RecoveryProgress) => void;
  readonly sleep?: (milliseconds: number) => Promise<void>;
}

type FailedStep = Extract<RecoveryResult, { ok: false }>["step"];

/** Ends an unlock with a sentence for the user. */
class StepFailure extends Error {
  readonly step: FailedStep;

  constructor(step: FailedStep, message: string, cause?: unknown) {
    super(message, { cause });
    this.step = step;
  }
}

/**
 * Made for `.catch`: it throws in every case, so the awaited value keeps the type of the
 * successful call.
 */
const failAs = (step: FailedStep, message: string) => (cause: unknown) => {
  throw new StepFailure(step, message, cause);
};

/**
 * Gives up the locked store for a new one: from the start, or from where the journal says. Each
 * step is recorded before the next begins, and can be run again.
 */
export async function unlock(
  deps: UnlockDeps,
  from: RecoveryJournal | StoreLockReason,
): Promise<RecoveryResult> {
  try {
    // A string is a lock reason, so nothing is recorded yet. A journal means the owner was settled
    // in an earlier run, and the check isn't repeated.
    const journal = typeof from === "string" ? await confirmOwner(deps, from) : from;
    await renewKeys(deps, journal, { isSecondPass: false });
    // This journal may show an older phase than the one on disk, which does no harm: only its
    // gatewayId is read here.
    await connectAccount(deps, journal);
  } catch (error) {
    if (!(error instanceof StepFailure)) throw error;
    const { step, message, cause } = error;
    console.warn(`${LOG} step ${step} failed: ${message}`, ...(cause ? [cause] : []));
    return { ok: false, step, message };
  }
  // Reached once the new HQ runs, even if the account step was put off. A rejection here goes to
  // the caller, not into a failed step.
  await deps.refreshConnection();
  return { ok: true };
}

/**
 * Writes nothing until the owner is settled, so a refusal leaves the locked store as it was.
 */
async function confirmOwner(deps: UnlockDeps, reason: StoreLockReason): Promise<RecoveryJournal> {
  if (!deps.lock.signedInSinceLock) throw new StepFailure("sign-in", SIGN_IN_FIRST);
  deps.progress({ step: "owner", waiting: false });
  const notChecked = failAs("owner", OWNER_NOT_CHECKED);
  const gatewayId = await deps.hqToCheck().catch(notChecked);
  const owner = gatewayId === null ? null : await deps.owner(gatewayId).catch(notChecked);
  if (owner === "other-account") {
    console.warn(`${LOG} the signed-in account does not own this HQ`);
    throw new StepFailure("other-account", HQ_CREATION_FAILURE.otherAccount);
  }
  // Null means there was no HQ to check. Any answer other than "account" counts as unchecked, not
  // as consent.
  if (owner !== null && owner !== "account") throw new StepFailure("owner", OWNER_NOT_CHECKED);
  const startedAt = new Date().toISOString();
  return record(deps, { version: 2, startedAt, phase: "stop", reason, gatewayId });
}

/**
 * A failed write ends the run as step "stop", whichever phase was being saved, because the next
 * step must not begin unrecorded.
 */
async function record(deps: UnlockDeps, journal: RecoveryJournal): Promise<RecoveryJournal> {
  await writeRecoveryJournal(deps.storeDir, journal).catch(failAs("stop", NO_NEW_STORE));
  return journal;
}

async function renewKeys(
  deps: UnlockDeps,
  journal: RecoveryJournal,
  { isSecondPass }: { isSecondPass: boolean },
): Promise<void> {
  // In phase "account" the HQ already started on the new store, so there is no old one to stop.
  if (journal.phase !== "account") await stopOldHq(deps, journal);
  // Must come before the start. The lock also ignores a second reason while one is set, so
  // clearing it lets a failure of the new store be noted.
  deps.lock.unlock();
  try {
    await startOnNewStore(deps);
  } catch (error) {
    const reason = secretStoreLockReason(error);
    if (!reason) throw new StepFailure("start", describeHqStartError(error).message, error);
    // The new store can lose its key too, for example when a run resumes in phase "account". Going
    // back to "stop" moves that store aside and makes another, once: the second pass ends in the
    // failure below.
    if (!isSecondPass && (reason === "key_missing" || reason === "store_missing")) {
      console.warn(`${LOG} the new store locked, so it stops again:`, error);
      const again = await record(deps, { ...journal, phase: "stop" });
      return renewKeys(deps, again, { isSecondPass: true });
    }
    // With the journal gone, the next attempt begins from the lock's reason, and so with the
    // sign-in and owner checks.
    await removeRecoveryJournal(deps.storeDir).catch(() => undefined);
    console.warn(`${LOG} the new store locked at the start:`, error);
    throw new StepFailure("sign-in", SIGN_IN_FIRST);
  }
  if (journal.phase === "account") return;
  // Only logged, since the HQ runs by now. If the write fails, the journal still says "start", and
  // a later run stops and starts the HQ again on the same store.
  await writeRecoveryJournal(deps.storeDir, { ...journal, phase: "account" }).catch((error) =>
    console.warn(`${LOG} could not save the account step:`, error),
  );
}

async function stopOldHq(deps: UnlockDeps, journal: RecoveryJournal): Promise<void> {
  deps.progress({ step: "stop", waiting: false });
  // From phase "start" on, the folder may already be the new store, so it must not be moved again.
  const isFirstTime = journal.phase === "stop";
  if (isFirstTime) await moveAside(deps.storeDir).catch(failAs("stop", NO_NEW_STORE));
  // `stopped` is passed without its object, so it can't rely on `this`. A rejection and an answer
  // of false end in the same message.
  const isStopped = await deps.hq.stop().then(deps.hq.stopped).catch(failAs("stop", OLD_HQ_RUNS));
  if (!isStopped) throw new StepFailure("stop", OLD_HQ_RUNS);
  // Recorded after the stop is confirmed. A run that fails earlier repeats "stop", where a folder
  // that is already gone counts as empty.
  if (isFirstTime) await record(deps, { ...journal, phase: "start" });
}

/** The old store is never deleted: its key may turn up again. */
async function moveAside(storeDir: string): Promise<void> {
  // Missing and empty folders need no move. One that can't be read counts as full, so it is moved
  // rather than built upon.
  const isEmpty = await unlessMissing(readdir(storeDir)).then(
    (names) => !names?.length,
    () => false,
  );
  if (isEmpty) return;
  // Colons and dots become hyphens: 10:20:30.123Z ends up as 10-20-30-123Z.
  const first = `${storeDir}.unreadable-${new Date().toISOString().replace(/[:.]/g, "-")}`;
  let aside = first;
  for (let count = 2; await isPresent(aside); count += 1) {
    // A folder that can't be looked into makes every name look taken.
    if (count > 100) throw new Error(`There is no free name beside ${storeDir}`);
    // The first clash gives the suffix -2; -100 is the last one tried.
    aside = `${first}-${count}`;
  }
  await rename(storeDir, aside);
  console.info(`[km] secure store moved aside as ${basename(aside)}`);
}

async function startOnNewStore(deps: UnlockDeps): Promise<void> {
  const { sleep = quietDelay } = deps;
  deps.progress({ step: "start", waiting: false });
  // No limit on tries: waits of 5, 15 and 30 seconds, then 60 each time. `createStore` runs again
  // before every start, so it must accept a store that is already there.
  for (let tries = 0; ; tries += 1) {
    try {
      // With a remote HQ no key is written, and without a store the lock would be back.
      await deps.createStore();
      await deps.hq.start();
      return;
    } catch (error) {
      // Only a wait error is worth another try; the rest, a lock included, is sorted out in
      // `renewKeys`.
      if (!isSecretStoreWait(error)) throw error;
    }
    // Stays true during the tries that follow, as nothing sets it back within this step.
    deps.progress({ step: "start", waiting: true });
    await sleep(START_WAITS_MS[tries] ?? LONGEST_START_WAIT_MS);
  }
}

/** Never fails: the HQ works without it, and the journal stays for as long as it is due. */
async function connectAccount(deps: UnlockDeps, { gatewayId }: RecoveryJournal): Promise<void> {
  deps.progress({ step: "account", waiting: false });
  try {
    const outcome = gatewayId === null ? "none" : await deps.reconnect(gatewayId);
    // Before the journal is removed, so that a failure here leaves the step due and the reconnect
    // is repeated.
    if (outcome === "done") await deps.noticePhones();
    // "later" keeps the journal, and with it the phase that `resume` and `afterSignIn` look for.
    if (outcome !== "later") await removeRecoveryJournal(deps.storeDir);
    console.info(`${LOG} account step ${outcome}`);
  } catch (error) {
    console.warn(`${LOG} the account step runs again at the next start:`, error);
  }
}
