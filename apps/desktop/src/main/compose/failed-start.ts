import { existsSync } from "node:fs";
import { app, ipcMain, shell } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { kmLogPath } from "../hq-lifecycle/data-home/paths.ts";
import { createChannelRegistry } from "../ipc/channel-registry.ts";
import { errorMessage } from "../lib/error-message.ts";
import { startAnew } from "./updater.ts";

/** When the services can't be built: the page says why, and offers a new start or the way out. */
export function answerFailedStart(failure: unknown): void {
  const channels = createChannelRegistry({
    raw: {
      handle(channel, handler) {
        // The services may have got as far as their channels.
        ipcMain.removeHandler(channel);
        ipcMain.handle(channel, handler);
      },
      on: (channel, listener) => ipcMain.on(channel, listener),
    },
    // No other window opens without them.
    isCompanionSender: () => false,
    isMainWindowSender: () => true,
  });
  channels.handle(bridge.setupStatus, () => ({
    state: "gateway-failed" as const,
    error: errorMessage(failure),
  }));
  channels.handle(bridge.setupEnsureGateway, () => {
    startAnew();
    // An answer would tell the page that the HQ runs.
    return new Promise<never>(() => {});
  });
  channels.handle(bridge.logsReveal, () => {
    if (!existsSync(kmLogPath())) throw new Error("orvanta could not write a log.");
    shell.showItemInFolder(kmLogPath());
  });
  // There is no HQ to ask about, and no tray to live on in.
  channels.handle(bridge.appQuit, () => app.exit(0));
  app.on("window-all-closed", () => app.exit(0));
}
