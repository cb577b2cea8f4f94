import { join } from "node:path";
import { app, clipboard } from "electron";
import { countPhones } from "../account/paired-devices.ts";
import { notify } from "../desktop/notify.ts";
import { inBackground } from "../lib/in-background.ts";
import type { QuitFlow } from "../quit/quit-flow.ts";
import { createHqTray } from "../tray/hq-tray.ts";
import { hasStatusArea } from "../tray/status-area.ts";
import { createTrayService, type TrayService } from "../tray/tray-service.ts";
import type { Services } from "./services.ts";

/** The icon that keeps the application at hand while its window is closed. */
export function createDesktopTray(
  deps: Pick<
    Services,
    "home" | "localHq" | "connection" | "account" | "scriptFolder" | "mainWindow"
  > & {
    quitFlow: () => QuitFlow;
  },
): TrayService & { open(): void } {
  const { home, localHq, connection, account } = deps;
  const iconFolder = app.isPackaged
    ? join(process.resourcesPath, "tray")
    : join(deps.scriptFolder, "../../build/tray");

  const tray = createTrayService({
    createTray: (state, onMenuOpen) =>
      createHqTray({
        iconFolder,
        state,
        onMenuOpen,
        actions: {
          open: openFromTray,
          copyName: () =>
            inBackground(clipboard.writeText(tray.label()), "[tray] could not copy the HQ name:"),
          quitWithHq: () =>
            inBackground(deps.quitFlow().quitHqFromTray(), "[quit] could not quit:"),
        },
      }),
    async hqName() {
      const { mode, name } = await connection.activeHq.profile();
      return mode === "local" ? localHq.readLocalLabel() : name || "Existing HQ";
    },
    isHqElsewhere: localHq.isHqElsewhere,
    async countAgents() {
      const hq = await connection.activeHq.runningClient();
      return (await hq?.listAgents())?.length;
    },
    countPhones: async () => countPhones(await account.devices.list()),
    startBlocked: () => localHq.gate.blocked !== null,
    isShuttingDown: () => localHq.gate.shuttingDown,
    notify: (title, body) => notify(title, body, openFromTray),
  });

  /** When the user opens orvanta from the tray, an HQ that stopped starts again. */
  function openFromTray(): void {
    deps.quitFlow().onOpened();
    inBackground(deps.mainWindow.reveal(), "[tray] open failed:");
    inBackground(startStoppedHq(), "[tray] HQ restart failed:");
  }
  async function startStoppedHq(): Promise<void> {
    const isStopped = tray.pollerStatus() === "unhealthy" && localHq.gate.blocked === null;
    if (isStopped && (await home.setup.isConfigured())) await localHq.hq.bringBack();
  }

  return { ...tray, exists: () => tray.exists() && hasStatusArea(), open: openFromTray };
}
