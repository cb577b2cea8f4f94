/*
 * Gives up the current HQ after the user has agreed, and leaves the move to a new one to
 * switchToNewHq. First it finds out whether the account can be asked, because that decides both
 * the text of the dialog and whether the removal is tried. The callback given to switchToNewHq
 * then removes the HQ from the account, stops it, notes its old id in its folder and clears the
 * keychain, in that order. A failure on the way lowers gate.resetting again and reaches the caller
 * as an error.
 */
import type { MessageBoxOptions } from "electron";
import type { ControlPlaneClient } from "../../account/control-plane-client.ts";
import { isLastHqWithoutPhone, withLastHqGuard } from "../../account/last-hq-guard.ts";
import type { HqFolder } from "../data-home/active-hq-folder.ts";
import { readHqMeta, writeHqMeta } from "../data-home/hq-meta.ts";
import type { KeychainStore } from "../keychain/keychain-store.ts";
import { hqStopped } from "../process/running-files.ts";
import type { StartGate } from "../start-gate.ts";

const RESET_HQ_DIALOG: MessageBoxOptions = {
  type: "warning",
  title: "Reset this HQ?",
  message: "Reset this HQ?",
  detail:
    "orvanta removes the old HQ from your account, stops it, forgets its registration on this Mac and makes a new HQ folder. Your agents and conversations on this Mac are kept in the old folder.",
  buttons: ["Cancel", "Reset HQ"],
  defaultId: 0,
  cancelId: 0,
};

const WITHOUT_ACCOUNT_DETAIL =
  "orvanta cannot reach your account now, so the old HQ stays on it. To remove it too, sign in first.\n\norvanta stops the old HQ, forgets its registration on this Mac and makes a new HQ folder. Your agents and conversations on this Mac are kept in the old folder.";

const RESET_HQ_NOT_STOPPED_MESSAGE =
  "The HQ did not stop. Quit it from the menu bar, then try again.";

export interface ResetDeps {
  readonly folder: HqFolder;
  readonly gate: StartGate;
  readonly supervisor: {
    getIssuedGateway(): Promise<{ readonly gatewayId: string } | null>;
    stop(): Promise<void>;
  };
  readonly keychain: Pick<KeychainStore, "clearIssuedGateway">;
  readonly getAccountToken: () => Promise<string | null>;
  readonly controlPlane: Pick<ControlPlaneClient, "deleteGateway" | "listGateways" | "listSigners">;
  /** Answers the index of the chosen button. */
  readonly ask: (question: MessageBoxOptions) => Promise<number>;
  /** Ends the process. */
  readonly switchToNewHq: (giveUpOldHq: () => Promise<void>) => Promise<void>;
}

/** Gives up the HQ of this computer for a new, empty one; false when the user thinks better of it. */
export async function resetHq(deps: ResetDeps): Promise<boolean> {
  // True for an HQ that has an issued gateway while no token can be had; a token that fails to be
  // read counts as none.
  const staysOnAccount = await isAccountAway(deps);
  const dialog = staysOnAccount
    ? { ...RESET_HQ_DIALOG, detail: WITHOUT_ACCOUNT_DETAIL }
    : RESET_HQ_DIALOG;
  // Without the account nobody can count the other HQs, so the guard is told true at once and
  // mayLockOut isn't run.
  const question = withLastHqGuard(dialog, staysOnAccount || (await mayLockOut(deps)));
  // The index follows the buttons of RESET_HQ_DIALOG: 1 is "Reset HQ", and 0 is "Cancel", which
  // closing the dialog also gives through cancelId.
  if ((await deps.ask(question)) !== 1) return false;
  try {
    await deps.switchToNewHq(async () => {
      // The removal needs the issued id, which stopForGood clears at its end, so it has to come
      // first. If the account refuses, the HQ hasn't been stopped yet and keeps its registration.
      if (!staysOnAccount) await removeFromAccount(deps);
      await stopForGood(deps);
    });
    return true;
  } catch (error) {
    // stopForGood raises this flag and doesn't lower it itself; left up, it would outlast the
    // failed reset.
    deps.gate.resetting = false;
    console.error("[hq] reset failed:", error);
    // This one already tells the user what to do, so its message isn't replaced by the general
    // sentence below.
    if (error instanceof HqNotStoppedError) throw error;
    throw new Error("orvanta could not reset this HQ. Try again.", { cause: error });
  }
}

class HqNotStoppedError extends Error {}

/** Whether the HQ is registered with an account that can't be asked to remove it. */
const isAccountAway = async ({ supervisor, getAccountToken }: ResetDeps): Promise<boolean> =>
  (await supervisor.getIssuedGateway().catch(() => null)) !== null &&
  !(await getAccountToken().catch(() => null));

/** Whether nothing would be left that could approve the account's next HQ. */
async function mayLockOut(deps: ResetDeps): Promise<boolean> {
  try {
    const issued = await deps.supervisor.getIssuedGateway();
    if (!issued) return false;
    return await isLastHqWithoutPhone(deps.controlPlane, issued.gatewayId);
  } catch {
    // A question that fails counts as a possible lockout: the user is warned once too often rather
    // than not at all.
    return true;
  }
}

async function removeFromAccount(deps: ResetDeps): Promise<void> {
  const issued = await deps.supervisor.getIssuedGateway();
  if (issued) await deps.controlPlane.deleteGateway(issued.gatewayId);
}

async function stopForGood({ folder, gate, supervisor, keychain }: ResetDeps): Promise<void> {
  gate.resetting = true;
  await supervisor.stop();
  // Checked before anything is forgotten: an HQ that still runs keeps its record and its keychain
  // entry, and the user can try again.
  if (!(await hqStopped(folder.dir))) throw new HqNotStoppedError(RESET_HQ_NOT_STOPPED_MESSAGE);
  // Read before the keychain is cleared. An issued id of "g" leaves ownedAs "g" in the old
  // folder's record; a folder without a readable record gets no note.
  const issued = await supervisor.getIssuedGateway();
  const meta = await readHqMeta(folder.dir);
  if (issued && meta) await writeHqMeta(folder.dir, { ...meta, ownedAs: issued.gatewayId });
  await keychain.clearIssuedGateway(folder.hqId);
}
