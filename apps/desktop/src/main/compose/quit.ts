import { existsSync } from "node:fs";
import { join } from "node:path";
import { app, autoUpdater, powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createCloseAsk } from "../quit/close-ask.ts";
import { createQuitFlow, NEW_HQ_IS_LOST, TYPED_IS_LOST } from "../quit/quit-flow.ts";
import { stopHqForQuit } from "../quit/stop-hq.ts";
import type { Running } from "./services.ts";
import { relaunch } from "./updater.ts";

/** How long a quit that something else announced may take to begin. */
const ANNOUNCED_QUIT_MS = 10_000;

/** What closing the window and quitting mean, and the order in which a quit happens. */
export function createQuitServices(deps: Running) {
  const { home, localHq, tray, watch, mainWindow, push } = deps;

  /** Ends the work of the main process; the HQ lives on. */
  const cleanUp = async () => {
    localHq.gate.shuttingDown = true;
    watch.stop();
    await deps.connection.close();
  };

  /** Says what would end with the application, if anything. */
  const losses = () =>
    [deps.hqChoice.hasNewHq() && NEW_HQ_IS_LOST, home.drafts.isStuck() && TYPED_IS_LOST]
      .filter(Boolean)
      .join(" ");

  const closeAsk = createCloseAsk((until, leaving) => {
    push(bridge.onCloseRequested, until, leaving);
    return mainWindow.live() !== undefined;
  });
  const flow = createQuitFlow({
    closeSheetSeen: async () => (await home.settings.get()).closeSheetSeen === true,
    hideToTray: mainWindow.hide,
    askPage: closeAsk.ask,
    noticeHqStopping: () => push(bridge.onHqStopping),
    stopHq: () => stopHqForQuit({ cleanUp, stop: () => localHq.supervisor.stop() }),
    quit: () => app.quit(),
    relaunch,
    confirm: async (question) => (await mainWindow.ask(question)) === 1,
    losses,
    hasTray: tray.exists,
    hqRuns: () =>
      localHq.gate.blocked === null &&
      watch.status() !== "unhealthy" &&
      existsSync(join(home.folder.dir, "ports.json")),
    isHqHere: async () => (await localHq.hq.ports()) !== null,
    isHqElsewhere: localHq.isHqElsewhere,
    windowFocused: () => mainWindow.live()?.isFocused() ?? false,
    windowExists: () => mainWindow.live() !== undefined,
    showWindow: mainWindow.reveal,
  });

  app.on("before-quit", (event) => {
    flow.onBeforeQuit(event);
    if (event.defaultPrevented) return;
    tray.tearDown();
    deps.usage.end();
  });

  // The last words may not be on the disk yet, and the last message or stop not with the HQ.
  app.on("will-quit", (event) => {
    event.preventDefault();
    // The windows are gone for good. When the user opens orvanta meanwhile, it has to start again.
    app.removeAllListeners("second-instance").once("second-instance", relaunch);
    app.removeAllListeners("activate").once("activate", relaunch);
    void Promise.allSettled([home.drafts.save(), cleanUp()]).then(() => app.exit(0));
  });

  app.on("second-instance", flow.onOpened);
  // A click in the dock of macOS may only be meant for a window that is still there.
  app.on("activate", (_event, hasVisibleWindows) => {
    if (!hasVisibleWindows) flow.onOpened();
  });

  const allowSystemEnd = () => flow.allowQuitFor(ANNOUNCED_QUIT_MS);
  powerMonitor.on("shutdown", allowSystemEnd);
  autoUpdater.on("before-quit-for-update", allowSystemEnd);

  return { flow, closeAsk, allowSystemEnd, losses };
}
