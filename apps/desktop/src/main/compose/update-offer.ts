import { app, powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { localTurnsRunning } from "../hq-lifecycle/chat-token/rotation-retry.ts";
import { inBackground } from "../lib/in-background.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { TrayService } from "../tray/tray-service.ts";
import { createReadyUpdate, type ReadyUpdate } from "../update/ready-update.ts";
import { testInstaller, testUpdateHook } from "../update/test-update-hook.ts";
import type { MainWindow } from "../window/main-window.ts";
import { buildChannel } from "./bundle.ts";
import type { HqChoiceServices } from "./hq-choice.ts";
import type { LocalHqServices } from "./local-hq.ts";
import type { QuitServices } from "./quit.ts";

/** Offers a downloaded update in the page and the tray, and installs it at a quiet moment. */
export function offerUpdates(deps: {
  localHq: LocalHqServices;
  tray: TrayService;
  quit: QuitServices;
  hqChoice: HqChoiceServices;
  mainWindow: MainWindow;
  push: PushToPage;
  callsRunning: () => boolean;
}): ReadyUpdate {
  const update = createReadyUpdate({
    idleSeconds: () => powerMonitor.getSystemIdleTime(),
    isDeploying: deps.hqChoice.isDeploying,
    callsRunning: deps.callsRunning,
    turnsRunning: () => localTurnsRunning(deps.localHq.hq.running),
    ask: deps.mainWindow.ask,
    allowQuit: deps.quit.allowSystemEnd,
    isHqElsewhere: deps.localHq.isHqElsewhere,
    onReady(version) {
      deps.tray.offerUpdate(() =>
        inBackground(update.confirmRestartForUpdate(), "[tray] restart to update failed:"),
      );
      deps.push(bridge.onUpdateDownloaded, { version });
    },
  });

  const played = testUpdateHook(process.env, buildChannel());
  if (played) {
    const install = testInstaller(played, app.getPath("userData"), () => app.quit());
    update.markUpdateReady(install, played);
  }
  return update;
}
