import { join } from "node:path";
import { app, clipboard, dialog, ipcMain, Notification, nativeTheme, powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createChannelRegistry } from "../ipc/channel-registry.ts";
import { registerDesktopChannels } from "../ipc/desktop-channels.ts";
import { createPushToPage } from "../ipc/push-to-page.ts";
import { registerQuitChannels } from "../ipc/quit-channels.ts";
import { buildChannelOf } from "../launch/build-channel.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { inBackground } from "../lib/in-background.ts";
import { createCloseAsk } from "../quit/close-ask.ts";
import { createQuitFlow } from "../quit/quit-flow.ts";
import { createHqTray } from "../tray/hq-tray.ts";
import { loadTrayIcons } from "../tray/tray-icons.ts";
import { createTrayService } from "../tray/tray-service.ts";
import type { DesktopServices } from "../window/desktop-services.ts";
import type { MainWindow } from "../window/main-window.ts";

const SYSTEM_END_MS = 10_000;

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

  const tray = createTrayService({
    createTray: (state, onMenuOpen) =>
      createHqTray({
        icons: loadTrayIcons(trayFolder(), {
          light: process.platform !== "darwin" && nativeTheme.shouldUseDarkColors,
        }),
        state,
        actions: {
          open: () => inBackground(mainWindow.reveal(), "[tray] open failed:"),
          copyName: () => clipboard.writeText(tray.label()),
          restartToUpdate: () => undefined,
          quitWithHq: () => inBackground(quitFlow.quitHqFromTray(), "[quit] could not quit:"),
        },
        onClick:
          process.platform === "darwin"
            ? undefined
            : () => inBackground(mainWindow.reveal(), "[tray] open failed:"),
        onMenuOpen,
      }),
    hqName: async () => undefined,
    countAgents: async () => undefined,
    countPhones: async () => 0,
    startBlocked: () => false,
    isShuttingDown: () => false,
    notify: (title, body) => {
      if (Notification.isSupported()) new Notification({ title, body }).show();
    },
  });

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
    hasTray: tray.exists,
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
  app.on("before-quit", () => {
    if (quitFlow.isQuitting()) tray.tearDown();
  });
  powerMonitor.on("shutdown", () => quitFlow.allowQuitFor(SYSTEM_END_MS));

  return {
    startBackgroundServices: async () => tray.start(),
    isQuitting: quitFlow.isQuitting,
    quitHqFromTray: quitFlow.quitHqFromTray,
    onWindowHidden: tray.onWindowHidden,
    requestClose: quitFlow.requestClose,
    hasTray: tray.exists,
    allowSystemEnd: () => quitFlow.allowQuitFor(SYSTEM_END_MS),
    setUpdateReady: () => undefined,
    releasePage: () => undefined,
  };
}

const trayFolder = () =>
  app.isPackaged
    ? join(process.resourcesPath, "tray")
    : join(import.meta.dirname, "../../build/tray");
