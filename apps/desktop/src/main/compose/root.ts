import { app } from "electron";
import { createHqConnection } from "../hq-connection/hq-connection.ts";
import type { SecretStoreRequest } from "../hq-lifecycle/secrets/store-mode.ts";
import type { DesktopServices } from "../window/desktop-services.ts";
import { createAccountServices } from "./account.ts";
import { startInBackground } from "./background-start.ts";
import { openChannels } from "./channels.ts";
import { createChatTokenRepair } from "./chat-token.ts";
import { connectControlPlane } from "./control-plane.ts";
import { openDataHome } from "./data-home.ts";
import { createHqChoiceServices } from "./hq-choice.ts";
import { watchHq } from "./hq-watch.ts";
import { superviseLocalHq } from "./local-hq.ts";
import { createOwnHqServices } from "./own-hq.ts";
import { createPhoneServices } from "./phones.ts";
import { createQuitServices } from "./quit.ts";
import type { Services } from "./services.ts";
import { createSetupServices } from "./setup.ts";
import { createStoreRecovery } from "./store-recovery.ts";
import { createDesktopTray } from "./tray.ts";
import { offerUpdates } from "./update-offer.ts";
import { collectUsageData } from "./usage-data.ts";

/**
 * Builds every lasting service of the main process, in the order in which they need one another.
 * What reaches forward is a function that is called later.
 */
export async function registerIpcHandlers(
  deps: Pick<Services, "mainWindow" | "companion" | "push" | "scriptFolder" | "keychainOpened"> & {
    secretStoreRequest: SecretStoreRequest;
  },
): Promise<DesktopServices> {
  const { secretStoreRequest, ...given } = deps;
  const { mainWindow, push } = given;

  // What everything stands on. Each service takes from these records what its own file names.
  const home = await openDataHome(secretStoreRequest);
  const controlPlane = connectControlPlane({ mainWindow, push });
  const usage = collectUsageData(controlPlane);
  const ground = { ...given, home, controlPlane, usage };

  // The HQ, and the account that it belongs to.
  const localHq = await superviseLocalHq({
    ...ground,
    onNoticeClicked: () => tray.open(),
    recovery: () => recovery,
    pollNow: () => watch.pollNow(),
  });
  const connection = createHqConnection({
    local: localHq.hq,
    settings: home.settings,
    remoteSecrets: home.remoteHqs.secrets,
    dataDir: home.dataDir,
    system: app,
    push,
  });
  const account = createAccountServices({
    ...ground,
    localHq,
    onHqRenamed: () => tray.refreshLabel(),
    onSignedIn: () => recovery.afterSignIn().then(chatToken.afterSignIn),
  });
  const core = { ...ground, localHq, connection, account };

  // What shows the HQ, watches it and keeps it going.
  const tray = createDesktopTray({ ...core, quitFlow: () => quit.flow });
  const callsRunning = () => channels.isAnswering();
  const watch = watchHq({ ...core, tray, callsRunning });
  const recovery = createStoreRecovery({ ...core, watch });
  const setup = createSetupServices({ ...core, tray, watch, recovery });
  const chatToken = createChatTokenRepair({ ...core, watch, recovery });
  const hqChoice = createHqChoiceServices({ ...core, watch, setup });
  const running = { ...core, tray, watch, recovery, setup, chatToken, hqChoice };

  // What the user asks for now and then.
  const quit = createQuitServices(running);
  const update = offerUpdates({ ...running, quit, callsRunning });
  const ownHq = createOwnHqServices({ ...running, quit });
  const phones = createPhoneServices(running);
  const channels = openChannels({ ...running, quit, update, ownHq, phones });

  return {
    startBackgroundServices: () => startInBackground(running),
    isQuitting: quit.flow.isQuitting,
    quitHqFromTray: quit.flow.quitHqFromTray,
    onWindowHidden: tray.onWindowHidden,
    requestClose: quit.flow.requestClose,
    hasTray: tray.exists,
    allowSystemEnd: quit.allowSystemEnd,
    releasePage() {
      connection.releasePage();
      phones.offers.releasePage();
    },
    setUpdateReady: update.markUpdateReady,
  };
}
