import { app } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { HQ_CREATION_FAILURE } from "../../shared/hq-creation-failure.ts";
import type { HqCreated, HqCreateProgress } from "../../shared/setup.ts";
import { createCreationRun } from "../hq-lifecycle/creation/creation-run.ts";
import { runCreationStages } from "../hq-lifecycle/creation/creation-stages.ts";
import { switchToNewHq } from "../hq-lifecycle/creation/new-hq.ts";
import { registerHq } from "../hq-lifecycle/creation/register-hq.ts";
import { resetHq } from "../hq-lifecycle/creation/reset-hq.ts";
import { restartWithRelay } from "../hq-lifecycle/creation/restart-with-relay.ts";
import { localHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import type { PushToPage } from "../ipc/channel-registry.ts";
import type { MainWindow } from "../window/main-window.ts";
import type { AccountServices } from "./account.ts";
import type { DataHome } from "./data-home.ts";
import type { HqWatch } from "./hq-watch.ts";
import type { LocalHqServices } from "./local-hq.ts";
import type { QuitServices } from "./quit.ts";
import type { SetupServices } from "./setup.ts";

export type OwnHqServices = ReturnType<typeof createOwnHqServices>;

/** How the HQ of this computer comes to be, joins the account and is given up for a new one. */
export function createOwnHqServices(deps: {
  home: DataHome;
  localHq: LocalHqServices;
  account: AccountServices;
  setup: SetupServices;
  watch: HqWatch;
  quit: QuitServices;
  mainWindow: MainWindow;
  push: PushToPage;
}) {
  const { home, localHq, account, setup, watch } = deps;
  const { folder, settings } = home;
  const { hq, supervisor, keychain, webChatToken } = localHq;
  const readLocalLabel = () => localHqLabel(folder.dir);

  async function create(emit: (progress: HqCreateProgress) => void): Promise<HqCreated> {
    if (!(await account.getToken())) throw new Error(HQ_CREATION_FAILURE.signedOut);
    const isIssued = await setup.isRegistered();
    const issued = isIssued ? await account.getIssuedGateway() : null;
    const [unissuedHqId, displayName, accountHqs] = await Promise.all([
      account.getUnissuedHqId(),
      readLocalLabel(),
      account.hqs.list(),
    ]);
    const created = { hqId: issued?.gatewayId ?? unissuedHqId, displayName };
    const registration = {
      startHq: hq.start,
      controlPlane: account.client,
      saveIssuedGateway: (identity) => keychain.setIssuedGateway(folder.hqId, identity),
      registerWebChatToken: webChatToken.register,
    } satisfies Parameters<typeof registerHq>[0];
    await runCreationStages(
      {
        hq: created,
        isIssued,
        accountHqs,
        start: hq.start,
        register: (onApproval) => registerHq(registration, created, onApproval),
        restart: () => restartWithRelay(hq),
      },
      emit,
    );
    await watch.refreshChat().catch((error: unknown) => {
      console.error("[hq] chat refresh after HQ creation failed:", error);
    });
    return created;
  }

  const startOver = () =>
    switchToNewHq({
      currentDir: folder.dir,
      settings,
      relaunch() {
        deps.quit.flow.allowQuit();
        app.relaunch();
        app.exit(0);
      },
    });

  return {
    readLocalLabel,
    createHq: createCreationRun(create, (progress) =>
      deps.push(bridge.onHqCreateProgress, progress),
    ),
    switchToNewHq: startOver,
    resetHq: () =>
      resetHq({
        folder,
        gate: localHq.gate,
        supervisor,
        keychain,
        getAccountToken: account.getToken,
        controlPlane: account.client,
        ask: deps.mainWindow.ask,
        switchToNewHq: startOver,
      }),
  };
}
