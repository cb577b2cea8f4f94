import { app, dialog, ipcMain } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { registerDesktopChannels } from "../desktop/desktop-channels.ts";
import { createChannelRegistry } from "../ipc/channel-registry.ts";
import { createPushToPage } from "../ipc/push-to-page.ts";
import { buildChannelOf } from "../launch/build-channel.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { createCloseAsk } from "../quit/close-ask.ts";
import { registerQuitChannels } from "../quit/quit-channels.ts";
import { createQuitFlow } from "../quit/quit-flow.ts";
import type { DesktopServices } from "../window/desktop-services.ts";
import type { MainWindow } from "../window/main-window.ts";

/** Builds the services of the main process, wires them and opens their channels to the pages. */
export async function composeServices(deps: { mainWindow: MainWindow }): Promise<DesktopServices> {
  const { mainWindow } = deps;
  const channels = createChannelRegistry({
    raw: ipcMain,
    isCompanionSender: () => false,
    isMainWindowSender: (sender) => mainWindow.live()?.webContents.id === sender.id,
  });
  const push = createPushToPage(mainWindow.live);

  const build = {
    version: app.getVersion(),
    channel: buildChannelOf({
      packaged: app.isPackaged,
      compiledChannel: RENDERER_CHANNEL.channel,
    }),
  };
  registerDesktopChannels(channels, { build, logsFolder: "" });

  const closeAsk = createCloseAsk(() => {
    push(bridge.onCloseRequested);
    return mainWindow.live() !== undefined;
  });
  const quitFlow = createQuitFlow({
    closeSheetSeen: async () => false,
    hideToTray: mainWindow.hide,
    askPage: closeAsk.ask,
    noticeHqStopping: () => push(bridge.onHqStopping),
    stopHq: async () => undefined,
    quit: () => app.quit(),
    confirm: async (box) => (await dialog.showMessageBox(box)).response === 1,
    hasTray: () => false,
    hqRuns: () => false,
    windowFocused: () => mainWindow.live()?.isFocused() ?? false,
    windowExists: () => mainWindow.live() !== undefined,
    showWindow: mainWindow.reveal,
  });
  registerQuitChannels(channels, {
    closeAsk,
    quitFlow,
    quit: () => app.quit(),
    hideToTray: mainWindow.hide,
    saveCloseSheetSeen: async () => undefined,
  });
  app.on("before-quit", quitFlow.onBeforeQuit);

  return {
    startBackgroundServices: async () => undefined,
    isQuitting: quitFlow.isQuitting,
    quitHqFromTray: quitFlow.quitHqFromTray,
    onWindowHidden: () => undefined,
    requestClose: quitFlow.requestClose,
    hasTray: () => false,
    allowSystemEnd: () => quitFlow.allowQuitFor(10_000),
    setUpdateReady: () => undefined,
    releasePage: () => undefined,
  };
}
