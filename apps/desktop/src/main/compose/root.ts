import { app, powerMonitor } from "electron";
import { createHqConnection } from "../hq-connection/hq-connection.ts";
import type { SecretStoreRequest } from "../hq-lifecycle/secrets/store-mode.ts";
import { inBackground } from "../lib/in-background.ts";
import { createPushToPage } from "../lib/push-to-page.ts";
import type { Companion } from "../window/companion-window.ts";
import type { DesktopServices } from "../window/desktop-services.ts";
import type { MainWindow } from "../window/main-window.ts";
import { createAccountServices } from "./account.ts";
import { startInBackground } from "./background-start.ts";
import { openChannels } from "./channels.ts";
import { createChatTokenRepair } from "./chat-token.ts";
import { connectControlPlane } from "./control-plane.ts";
import { openDataHome } from "./data-home.ts";
import { watchHq } from "./hq-watch.ts";
import { superviseLocalHq } from "./local-hq.ts";
import { createOwnHqServices } from "./own-hq.ts";
import { createPhoneServices } from "./phones.ts";
import { createQuitServices } from "./quit.ts";
import { createRemoteHqServices } from "./remote-hq.ts";
import { createSetupServices } from "./setup.ts";
import { createStoreRecovery } from "./store-recovery.ts";
import { createDesktopTray } from "./tray.ts";
import { offerUpdates } from "./updates.ts";
import { collectUsageData } from "./usage-data.ts";

/**
 * Builds every lasting service of the main process, in the order in which they need one another.
 * What reaches forward is a function that is called later.
 */
export async function registerIpcHandlers(deps: {
  mainWindow: MainWindow;
  companion: Companion;
  scriptFolder: string;
  secretStoreRequest: SecretStoreRequest;
}): Promise<DesktopServices> {
  const { mainWindow, scriptFolder } = deps;
  const push = createPushToPage(mainWindow.live);

  const home = await openDataHome(deps.secretStoreRequest);
  const controlPlane = connectControlPlane({ push, hasPage: () => !!mainWindow.live() });
  const usage = collectUsageData(controlPlane);
  const localHq = await superviseLocalHq({
    home,
    controlPlane,
    push,
    scriptFolder,
    onNoticeClicked: () => openFromTray(),
    recovery: () => recovery,
  });
  const connection = createHqConnection({
    local: localHq.hq,
    settings: home.settings,
    remoteSecrets: localHq.keychain.getRemoteGatewaySecrets,
    dataDir: home.dataDir,
    system: app,
    push,
  });
  const account = createAccountServices({
    home,
    controlPlane,
    localHq,
    usage,
    mainWindow,
    onHqRenamed: () => tray.refreshLabel(),
    onSignedIn: () => recovery.afterSignIn().then(chatToken.afterSignIn),
  });
  const tray = createDesktopTray({
    home,
    localHq,
    connection,
    account,
    scriptFolder,
    open: () => openFromTray(),
    quitWithHq: () => inBackground(quit.flow.quitHqFromTray(), "[quit] could not quit:"),
  });
  const watch = watchHq({ localHq, connection, tray, push });
  const recovery = createStoreRecovery({ home, localHq, account, watch, usage, push });
  const setup = createSetupServices({ home, localHq, connection, account, watch, recovery, tray });
  const remoteHq = createRemoteHqServices({ home, localHq, connection, watch });
  const chatToken = createChatTokenRepair({ localHq, account, setup, watch, recovery });
  const quit = createQuitServices({
    home,
    localHq,
    tray,
    mainWindow,
    usage,
    push,
    async cleanUp() {
      localHq.gate.beginShutdown();
      watch.stop();
      await connection.close();
    },
  });
  const update = offerUpdates({ localHq, tray, quit, mainWindow, push });
  const ownHq = createOwnHqServices({
    usage,
    home,
    localHq,
    account,
    setup,
    watch,
    quit,
    mainWindow,
    push,
  });
  const phones = createPhoneServices({ localHq, connection, account, mainWindow, push });
  openChannels({
    phones,
    companion: deps.companion,
    home,
    controlPlane,
    localHq,
    connection,
    account,
    watch,
    setup,
    ownHq,
    remoteHq,
    tray,
    quit,
    usage,
    update,
    mainWindow,
  });

  powerMonitor.on("resume", watch.afterSleep);
  powerMonitor.on("unlock-screen", localHq.keychainRetry.poke);
  app.on("browser-window-focus", localHq.keychainRetry.poke);

  /** Whoever opens orvanta from the tray also wants an HQ that stopped. */
  function openFromTray(): void {
    inBackground(mainWindow.reveal(), "[tray] open failed:");
    inBackground(startStoppedHq(), "[tray] HQ restart failed:");
  }
  async function startStoppedHq(): Promise<void> {
    const isStopped = watch.status() === "unhealthy" && localHq.gate.blocked === null;
    if (isStopped && (await setup.completion.isConfigured()) && (await localHq.isActive())) {
      await localHq.hq.start();
    }
  }

  return {
    startBackgroundServices: () =>
      startInBackground({ localHq, recovery, setup, watch, chatToken, tray, usage }),
    isQuitting: quit.flow.isQuitting,
    quitHqFromTray: quit.flow.quitHqFromTray,
    onWindowHidden: tray.onWindowHidden,
    requestClose: quit.flow.requestClose,
    hasTray: tray.exists,
    allowSystemEnd: quit.allowSystemEnd,
    releasePage(pageId) {
      connection.releasePage(pageId);
      phones.offers.releasePage();
    },
    setUpdateReady: update.markUpdateReady,
  };
}
