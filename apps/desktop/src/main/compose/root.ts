import { app, ipcMain } from "electron";
import { registerAppChannels } from "../ipc/app-channels.ts";
import { createChannelRegistry } from "../ipc/channel-registry.ts";
import { buildChannelOf } from "../launch/build-channel.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { type DesktopServices, inertServices } from "../window/desktop-services.ts";
import type { MainWindow } from "../window/main-window.ts";

export async function composeServices(deps: { mainWindow: MainWindow }): Promise<DesktopServices> {
  const channels = createChannelRegistry({
    raw: ipcMain,
    isCompanionSender: () => false,
    isMainWindowSender: (sender) => deps.mainWindow.live()?.webContents.id === sender.id,
  });
  registerAppChannels(channels, {
    build: {
      version: app.getVersion(),
      channel: buildChannelOf({
        packaged: app.isPackaged,
        compiledChannel: RENDERER_CHANNEL.channel,
      }),
    },
    pickFolder: async () => null,
  });
  return inertServices(() => app.quit());
}
