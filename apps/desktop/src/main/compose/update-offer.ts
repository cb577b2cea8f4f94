import { app, powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { inBackground } from "../lib/in-background.ts";
import { type Activity, installUpdateWhenIdle } from "../update/idle-install.ts";
import { createReadyUpdate, type ReadyUpdate } from "../update/ready-update.ts";
import { testInstaller, testUpdateHook } from "../update/test-update-hook.ts";
import { buildChannel } from "./bundle.ts";
import type { Running, Services } from "./services.ts";

/** Offers a downloaded update in the page and the tray, and installs it at a quiet moment. */
export function offerUpdates(
  deps: Running &
    Pick<Services, "quit"> & {
      callsRunning: () => boolean;
    },
): ReadyUpdate {
  const { hq, supervisor, tellOfUpdate, turnsRunning } = deps.localHq;
  const activity: Activity = {
    idleSeconds: () => powerMonitor.getSystemIdleTime(),
    isBusy: () => deps.callsRunning() || deps.quit.losses() !== "",
    turnsRunning,
  };
  const update = createReadyUpdate({
    ...activity,
    ask: deps.mainWindow.ask,
    losses: deps.quit.losses,
    allowQuit: deps.quit.allowSystemEnd,
    isHqElsewhere: deps.localHq.isHqElsewhere,
    onReady(version) {
      deps.tray.offerUpdate(() =>
        inBackground(update.confirmRestartForUpdate(), "[tray] restart to update failed:"),
      );
      deps.push(bridge.onUpdateDownloaded, { version });
    },
  });

  // Where agents were at work as this version found the last one's HQ, that goes on.
  const isOlder = () => supervisor.versionStatus?.relation === "older";
  const updateWhenIdle = () =>
    installUpdateWhenIdle({ ...activity, isBusy: () => !isOlder() || activity.isBusy() }, () =>
      inBackground(updateHq(), "[hq] the late update failed:"),
    );
  const updateHq = async () => ((await hq.renew()) ? tellOfUpdate() : updateWhenIdle());
  updateWhenIdle();

  const played = testUpdateHook(process.env, buildChannel());
  if (played) {
    const install = testInstaller(played, app.getPath("userData"), () => app.quit());
    update.markUpdateReady(install, played);
  }
  return update;
}
