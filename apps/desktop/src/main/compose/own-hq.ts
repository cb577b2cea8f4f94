import { app, type MessageBoxOptions } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { creationFailure } from "../../shared/known-failure.ts";
import type { HqCreated } from "../../shared/setup.ts";
import { singleFlight } from "../../shared/single-flight.ts";
import { createHqCreation } from "../hq-lifecycle/creation/create-hq.ts";
import { switchToNewHq } from "../hq-lifecycle/creation/new-hq.ts";
import { resetHq } from "../hq-lifecycle/creation/reset-hq.ts";
import type { HqFolder } from "../hq-lifecycle/data-home/active-hq-folder.ts";
import { listHqs } from "../hq-lifecycle/data-home/hq-folders.ts";
import { hqStopped } from "../hq-lifecycle/process/running-files.ts";
import { NEW_HQ_IS_LOST } from "../quit/quit-flow.ts";
import type { Running, Services } from "./services.ts";
import { startAnew } from "./updater.ts";

const REMOTE_HQ_IS_LEFT =
  "orvanta also disconnects from the remote HQ that you use now. It keeps running, and “Change HQ” brings you back to it.";

const ANEW_DIALOG = {
  type: "warning",
  buttons: ["Cancel", "Restart"],
  defaultId: 0,
  cancelId: 0,
  message: "orvanta restarts with the other HQ.",
} as const satisfies MessageBoxOptions;

/** How the HQ of this computer comes to be, joins the account and is given up for a new one. */
export function createOwnHqServices(deps: Running & Pick<Services, "quit">) {
  const { localHq, account } = deps;
  const { flow } = deps.quit;
  const { otherHqs } = deps.hqChoice;
  const { folder, olderData } = deps.home;

  const startWithOtherHq = () => {
    // When the user has quit meanwhile, the other HQ comes with the next start.
    if (flow.isQuitting()) return app.exit(0);
    flow.allowQuit();
    startAnew();
  };

  const startOver = (options: { reset?: HqFolder }, giveUpOldHq?: () => Promise<void>) =>
    switchToNewHq(
      {
        ...options,
        assertChoiceCanBeStored: () => deps.home.settings.set({}),
        chooseNewFolder: (hqId) => deps.hqChoice.chooseFolder(hqId, { isSetUp: false }),
        relaunch: startWithOtherHq,
      },
      giveUpOldHq,
    );

  async function goTo({ hqId }: HqFolder): Promise<void> {
    await deps.hqChoice.chooseFolder(hqId, { isSetUp: true });
    startWithOtherHq();
  }

  /**
   * Goes to the HQ that the account has on this computer already, instead of an empty one beside it.
   * Fails when nobody can tell whether there is one.
   */
  const returnToOwnHq = singleFlight(async () => {
    const own = await otherHqs.findOwn();
    if (own) await goTo(own);
    return own !== null;
  });

  const findHere = async (id: string) => (await listHqs()).find(({ hqId }) => hqId === id);

  /** What a new HQ of this computer costs beside the old one. */
  const losses = async () =>
    [
      (await localHq.isHqElsewhere()) && REMOTE_HQ_IS_LEFT,
      deps.hqChoice.hasNewHq() && NEW_HQ_IS_LOST,
    ].filter((loss) => loss !== false);

  /** False when the user keeps the HQ in use after reading what would be lost. */
  async function agreesToLosses(): Promise<boolean> {
    const detail = (await losses()).join("\n\n");
    return !detail || (await deps.mainWindow.ask({ ...ANEW_DIALOG, detail })) === 1;
  }

  const createHq = createHqCreation({
    ...account,
    hq: localHq.hq,
    isRegistered: deps.setup.isRegistered,
    readLocalLabel: localHq.readLocalLabel,
    getAccountToken: account.getToken,
    listAccountHqs: account.hqs.list,
    refreshChat: deps.watch.refreshChat,
    push: (progress) => deps.push(bridge.onHqCreateProgress, progress),
  });

  return {
    /** The page has looked for the account's own HQ already, but a slow keychain may have hidden it. */
    async createHq(): Promise<HqCreated> {
      const isFirst = !(await deps.home.setup.isCompleted()) && !(await deps.setup.isRegistered());
      const hasLeft =
        isFirst &&
        (await account.getToken()) !== null &&
        (await returnToOwnHq().catch(failToRegister));
      return hasLeft ? new Promise(() => {}) : createHq();
    },
    returnToOwnHq,
    otherHqs,
    async chooseOther(id: string) {
      const here = await findHere(id);
      if (!here) return deps.hqChoice.returnToRemote(id);
      if (await agreesToLosses()) await goTo(here);
      return null;
    },
    async stopOther(id: string) {
      const here = await findHere(id);
      if (!here) return;
      const isInUse = id === folder.hqId && (await localHq.isActive());
      if (isInUse) throw new Error("This HQ is in use again, so it was not stopped.");
      await localHq.stopHqIn(here);
      if (!(await hqStopped(here.dir))) throw new Error("The HQ did not stop. Try again.");
    },
    async switchToNewHq() {
      if (await agreesToLosses()) await startOver({});
    },
    // Several buttons lead here, and the question takes a moment to come.
    resetHq: singleFlight(async () => {
      // Beside a new HQ older data would never move, and its agents would be out of reach.
      if (olderData.blocked !== null) await olderData.retryBlockedMove();
      return resetHq({
        ...localHq,
        folder,
        getAccountToken: account.getToken,
        controlPlane: account.client,
        async ask(question) {
          const detail = [question.detail, ...(await losses())].join("\n\n");
          return deps.mainWindow.ask({ ...question, detail });
        },
        switchToNewHq: (giveUpOldHq) => startOver({ reset: folder }, giveUpOldHq),
      });
    }),
  };
}

function failToRegister(cause: unknown): never {
  throw creationFailure("registerFailed", { cause });
}
