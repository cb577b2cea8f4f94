import { app, type MessageBoxOptions } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { singleFlight } from "../../shared/single-flight.ts";
import { createHqCreation } from "../hq-lifecycle/creation/create-hq.ts";
import { switchToNewHq } from "../hq-lifecycle/creation/new-hq.ts";
import { resetHq } from "../hq-lifecycle/creation/reset-hq.ts";
import { NEW_HQ_IS_LOST } from "../quit/quit-flow.ts";
import type { Services } from "./services.ts";
import { startAnew } from "./updater.ts";

const REMOTE_HQ_IS_LEFT =
  "orvanta also disconnects from the remote HQ that you use now. To connect again, you need its address and tokens, or you deploy it again.";

const NEW_HQ_DIALOG = {
  type: "warning",
  buttons: ["Cancel", "Set up a new HQ"],
  defaultId: 0,
  cancelId: 0,
  message: "Set up a new HQ?",
} as const satisfies MessageBoxOptions;

/** How the HQ of this computer comes to be, joins the account and is given up for a new one. */
export function createOwnHqServices(
  deps: Pick<
    Services,
    "home" | "localHq" | "account" | "setup" | "watch" | "quit" | "hqChoice" | "mainWindow" | "push"
  >,
) {
  const { localHq, account } = deps;
  const { flow } = deps.quit;
  const { folder } = deps.home;

  const startOver = (giveUpOldHq?: () => Promise<void>) =>
    switchToNewHq(
      {
        currentDir: folder.dir,
        assertChoiceCanBeStored: () => deps.home.settings.set({}),
        chooseNewFolder: deps.hqChoice.chooseNewFolder,
        relaunch() {
          // Whoever has quit meanwhile meets the new HQ at the next start.
          if (flow.isQuitting()) return app.exit(0);
          flow.allowQuit();
          startAnew();
        },
      },
      giveUpOldHq,
    );

  /** What a new HQ of this computer costs beside the old one. */
  const losses = async () =>
    [
      (await localHq.isHqElsewhere()) && REMOTE_HQ_IS_LEFT,
      deps.hqChoice.hasNewHq() && NEW_HQ_IS_LOST,
    ].filter((loss) => loss !== false);

  return {
    createHq: createHqCreation({
      ...account,
      hq: localHq.hq,
      isRegistered: deps.setup.isRegistered,
      readLocalLabel: localHq.readLocalLabel,
      getAccountToken: account.getToken,
      listAccountHqs: account.hqs.list,
      refreshChat: deps.watch.refreshChat,
      push: (progress) => deps.push(bridge.onHqCreateProgress, progress),
    }),
    async switchToNewHq() {
      const detail = (await losses()).join("\n\n");
      if (detail && (await deps.mainWindow.ask({ ...NEW_HQ_DIALOG, detail })) !== 1) return;
      await startOver();
    },
    // Several buttons lead here, and the question takes a moment to come.
    resetHq: singleFlight(() =>
      resetHq({
        ...localHq,
        folder,
        getAccountToken: account.getToken,
        controlPlane: account.client,
        async ask(question) {
          const detail = [question.detail, ...(await losses())].join("\n\n");
          return deps.mainWindow.ask({ ...question, detail });
        },
        switchToNewHq: startOver,
      }),
    ),
  };
}
