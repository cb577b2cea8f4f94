import type { AutoUpdater } from "electron";
import type { AppUpdater, UpdateDownloadedEvent } from "electron-updater";
import type { UpdateCheckAnswer } from "../../shared/app.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import { errorMessage } from "../lib/error-message.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import { quietInterval, quietTimeout } from "../lib/timers.ts";
import type { Installer } from "./ready-update.ts";

const UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60_000;
/** The updater waits without end for a feed that says nothing, and begins no other check meanwhile. */
const FEED_SILENCE_MS = 30_000;

export function forwardUpdateEvents(updater: AppUpdater, push: PushToPage): void {
  updater.on("update-available", ({ version }) => push(bridge.onUpdateAvailable, { version }));
  updater.on("error", (error) => {
    console.error("Auto-update failed:", errorMessage(error));
    push(bridge.onUpdateFailed);
  });
}

/** Looks for an update now and from time to time, and downloads what it finds. */
export function setupAutoUpdater(
  updater: AppUpdater,
  deps: {
    readonly appName: string;
    readonly notify: (title: string, body: string) => void;
    readonly onDownloaded: (install: Installer, version: string) => void;
    /**
     * The one of macOS, which installs there. It takes over each download, and refuses it where it
     * can't replace the application, as on a disk image.
     */
    readonly systemUpdater?: Pick<AutoUpdater, "on"> | undefined;
  },
): void {
  updater.autoDownload = true;
  updater.autoInstallOnAppQuit = true;
  let offer = () => {};
  updater.on("update-downloaded", (update) => {
    offer = () => deps.onDownloaded(installerOf(updater, needsPassword(update)), update.version);
    if (!deps.systemUpdater) offer();
  });
  deps.systemUpdater?.on("update-downloaded", () => offer());

  // The updater's own "check and notify" leaves a failed download as an unhandled rejection.
  let toldVersion: string | undefined;
  const checkAndNotify = async () => {
    const found = await check(updater);
    // An update that waits to be installed is found, and "downloaded", by each check.
    if (!(await found?.downloaded) || found?.version === toldVersion) return;
    toldVersion = found?.version;
    deps.notify(
      "A new update is ready to install",
      `${deps.appName} version ${found?.version} has been downloaded and will be automatically installed on exit`,
    );
  };
  const checkInBackground = () => {
    checkAndNotify().catch((error: unknown) => {
      console.error("Auto-update check failed:", errorMessage(error));
    });
  };
  quietInterval(checkInBackground, UPDATE_CHECK_INTERVAL_MS);
  checkInBackground();
}

/** A build without a feed has no updater. */
export async function checkForUpdateNow(updater: AppUpdater | null): Promise<UpdateCheckAnswer> {
  try {
    const found = updater && (await check(updater));
    if (!found) return { state: "failed" };
    return found.isAvailable ? { state: "downloading", version: found.version } : { state: "none" };
  } catch (error) {
    console.error("Update check failed:", errorMessage(error));
    return { state: "failed" };
  }
}

async function check(updater: AppUpdater) {
  const stopWaiting = quietTimeout(() => {
    updater.netSession.closeAllConnections().catch(() => {});
  }, FEED_SILENCE_MS);
  const result = await updater.checkForUpdates().finally(stopWaiting);
  if (!result) return null;
  return {
    isAvailable: result.isUpdateAvailable,
    version: result.updateInfo.version,
    // Why a download failed, the updater's error event has said.
    downloaded: result.downloadPromise?.then(
      () => true,
      () => false,
    ),
  };
}

/** A package of a Linux system, and on Windows a program of all users, is an administrator's. */
const needsPassword = ({ files }: UpdateDownloadedEvent): boolean =>
  process.platform === "linux"
    ? process.env.APPIMAGE === undefined
    : files.some((file) => file.isAdminRightsRequired);

/** The updater doesn't throw when it can't install: it raises its error event, and stays. */
const installerOf =
  (updater: AppUpdater, asksForPassword: boolean): Installer =>
  ({ silent }) => {
    // Nobody would answer the system's question, for which Linux stops the whole main process.
    if (silent && asksForPassword) throw new Error("It takes an administrator's password.");
    let failure: Error | undefined;
    const onError = (error: Error) => {
      failure = error;
    };
    updater.on("error", onError);
    try {
      updater.quitAndInstall(silent, true);
    } finally {
      updater.off("error", onError);
    }
    if (failure) throw failure;
  };
