/** What of updating needs none of the services, so that a version whose start fails is replaced. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { app, autoUpdater, dialog, ipcMain } from "electron";
import type { AppUpdater } from "electron-updater";
import { bridge } from "../../shared/bridge-contract.ts";
import { notify } from "../desktop/notify.ts";
import { outcomeOf } from "../ipc/channel-registry.ts";
import { startAgain } from "../launch/start-again.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import {
  checkForUpdateNow,
  forwardUpdateEvents,
  setupAutoUpdater,
} from "../update/auto-updater.ts";
import { INSTALLER_RUNNING_DIALOG, updateInstalling } from "../update/installer-guard.ts";
import type { Installer } from "../update/ready-update.ts";

/** None before it is loaded, nor in a build without a feed. */
let updater: AppUpdater | null = null;

/** Answers true when this start must not go on. */
export async function exitForRunningInstaller(): Promise<boolean> {
  const isBundle = app.isPackaged && process.platform === "darwin";
  if (!isBundle || !(await updateInstalling(process.execPath))) return false;
  await dialog.showMessageBox(INSTALLER_RUNNING_DIALOG);
  app.exit(0);
  return true;
}

export async function startUpdater(
  windows: { readonly push: PushToPage; readonly revealMainWindow: () => void },
  onDownloaded: (install: Installer, version: string) => void,
): Promise<void> {
  const loading = loadUpdater();
  ipcMain.handle(bridge.updateCheck.channel, () =>
    outcomeOf(bridge.updateCheck.channel, [], async () => checkForUpdateNow(await loading)),
  );
  updater = await loading;
  if (!updater) return;
  forwardUpdateEvents(updater, windows.push);
  setupAutoUpdater(updater, {
    appName: app.getName(),
    notify: (title, body) => notify(title, body, windows.revealMainWindow),
    onDownloaded,
    systemUpdater: process.platform === "darwin" ? autoUpdater : undefined,
  });
}

/** An update that waits stays for a later quit: on Windows its installer ends whatever has begun anew. */
export function relaunch(): void {
  if (updater) updater.autoInstallOnAppQuit = false;
  startAgain(app);
}

export function startAnew(): void {
  relaunch();
  app.exit(0);
}

async function loadUpdater(): Promise<AppUpdater | null> {
  const hasUpdateFeed = app.isPackaged && existsSync(join(process.resourcesPath, "app-update.yml"));
  // The package makes its updater in a getter, which only its default export has.
  return hasUpdateFeed ? (await import("electron-updater")).default.autoUpdater : null;
}
