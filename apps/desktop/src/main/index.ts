/** The order of the start, from the first line of the script to the services in the background. */
import { homedir } from "node:os";
import { setImmediate } from "node:timers/promises";
import { app, dialog, session } from "electron";
import { createDesktopClerkBridge } from "./account/auth-bridge.ts";
import { startMainCrashReports } from "./analytics/errors/crash-reports.ts";
import { answerFailedStart } from "./compose/failed-start.ts";
import { servePages } from "./compose/pages.ts";
import { exitForRunningInstaller, startUpdater } from "./compose/updater.ts";
import { appLocationRoots } from "./compose/usage-data.ts";
import { prepareWindows } from "./compose/windows.ts";
import type { SecretStoreRequest } from "./hq-lifecycle/secrets/store-mode.ts";
import { DESKTOP_ENVIRONMENT, RENDERER_CHANNEL } from "./launch/build-identity.ts";
import { environmentDefaults, productionTargetWarnings } from "./launch/environment-defaults.ts";
import { bakedDesktopEnvironment, stopOnRefusedLaunchInput } from "./launch/launch-input.ts";
import { chooseLinuxKeychain } from "./launch/linux-keychain.ts";
import { askDirectlyHere, trustSystemCertificates } from "./launch/network.ts";
import { claimSingleInstance } from "./launch/single-instance.ts";
import { applyDevAppName, applyUserDataDir } from "./launch/user-data.ts";
import { inBackground } from "./lib/in-background.ts";
import { mirrorConsole, surviveClosedOutput } from "./log/km-log.ts";
import { type DesktopServices, inertServices } from "./window/desktop-services.ts";
import { limitPages } from "./window/page-rights.ts";

const { env } = process;
const scriptFolder = import.meta.dirname;

let services: DesktopServices = inertServices(() => app.quit());
let secretStoreRequest: SecretStoreRequest = { kind: "production" };

/** For the entry script of the tests, which loads this one. No setting or variable leads here. */
export function requestSecretStore(request: SecretStoreRequest): void {
  secretStoreRequest = request;
}

surviveClosedOutput();
mirrorConsole();
askDirectlyHere(env);
Object.assign(env, environmentDefaults(DESKTOP_ENVIRONMENT, env, homedir()));
applyUserDataDir(app, env);
applyDevAppName(app, env);
chooseLinuxKeychain(app, env);
startMainCrashReports(app.getPath("userData"), appLocationRoots());
stopOnRefusedLaunchInput(
  {
    packaged: app.isPackaged,
    compiledChannel: RENDERER_CHANNEL.channel,
    environment: bakedDesktopEnvironment(scriptFolder),
    platform: process.platform,
    argv: process.argv,
    env,
  },
  dialog.showErrorBox,
  process.exit,
);
trustSystemCertificates();
app.on("session-created", limitPages);

const channelsOpen = Promise.withResolvers<void>();
const windows = prepareWindows(scriptFolder, () => services, channelsOpen.promise);
// First the lock: the account SDK warns without it.
const windowOpened = claimSingleInstance(app, windows.revealMainWindow);
const clerkBridge = createDesktopClerkBridge(app);
if (!clerkBridge.isPrimaryInstance) {
  console.info("[km] Clerk bridge reported a non-primary instance");
}
if (windowOpened) {
  inBackground(
    app.whenReady().then(() => start(windowOpened)),
    "[km] the start failed:",
  );
}

app.on("will-quit", () => {
  try {
    clerkBridge.cleanup();
  } catch (error) {
    console.error("[km] Clerk bridge cleanup failed:", error);
  }
});
// On Windows Ctrl+C ends everything at once. To press it, the user has to leave the window first.
app.on("browser-window-blur", () => session.defaultSession.flushStorageData());
// The application lives on in the tray.
app.on("window-all-closed", () => undefined);

function endForSystem(): void {
  services.allowSystemEnd();
  app.quit();
}

async function start(windowOpened: () => void): Promise<void> {
  if (await exitForRunningInstaller()) return;
  // Electron listens for them too, up to here: its mere quit would leave the application in the tray.
  for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, endForSystem);
  windows.installMenu();
  env.ORVANTA_LOCALE ||= app.getPreferredSystemLanguages()[0] ?? app.getSystemLocale();
  windows.markDock();

  // It opens while the services are loaded and built, and is on its way before they take the turn.
  windows.mainWindow.create();
  await setImmediate();
  inBackground(clerkBridge.readAhead(), "[km] could not read the account's token ahead:");
  try {
    const { registerIpcHandlers } = await import("./compose/root.ts");
    const { keychainOpened } = clerkBridge;
    const given = { ...windows, scriptFolder, secretStoreRequest, keychainOpened };
    services = await registerIpcHandlers(given);
  } catch (error) {
    console.error("[km] could not register IPC handlers:", error);
    answerFailedStart(error);
  }
  for (const warning of productionTargetWarnings(DESKTOP_ENVIRONMENT, env, homedir())) {
    console.warn(warning);
  }

  servePages(scriptFolder);
  channelsOpen.resolve();
  windowOpened();

  inBackground(startUpdater(windows, services.setUpdateReady), "[km] auto-updater failed:");
  inBackground(services.startBackgroundServices(), "[km] background services failed:");
  app.on("activate", windows.revealMainWindow);
}
