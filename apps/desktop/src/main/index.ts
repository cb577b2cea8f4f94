import { homedir } from "node:os";
import { join } from "node:path";
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  type Dock,
  dialog,
  Menu,
  nativeImage,
  net,
  protocol,
  screen,
  session,
  shell,
} from "electron";
import { bridge } from "../shared/bridge-contract.ts";
import { parseTestLabel } from "../shared/test-label.ts";
import { createDesktopClerkBridge } from "./account/auth-bridge.ts";
import { accountHostOf, readControlPlaneConfig } from "./account/control-plane-config.ts";
import { startMainCrashReports } from "./analytics/errors/crash-reports.ts";
import { answerFailedStart } from "./compose/failed-start.ts";
import { registerIpcHandlers } from "./compose/root.ts";
import { exitForRunningInstaller, startUpdater } from "./compose/updater.ts";
import { appLocationRoots } from "./compose/usage-data.ts";
import type { SecretStoreRequest } from "./hq-lifecycle/secrets/store-mode.ts";
import { getAppTitle } from "./launch/app-title.ts";
import { DESKTOP_ENVIRONMENT, RENDERER_CHANNEL } from "./launch/build-identity.ts";
import { environmentDefaults, productionTargetWarnings } from "./launch/environment-defaults.ts";
import { bakedDesktopEnvironment, stopOnRefusedLaunchInput } from "./launch/launch-input.ts";
import { claimSingleInstance } from "./launch/single-instance.ts";
import { trustSystemCertificates } from "./launch/system-certificates.ts";
import { applyDevAppName, applyUserDataDir } from "./launch/user-data.ts";
import { inBackground } from "./lib/in-background.ts";
import { createPushToPage } from "./lib/push-to-page.ts";
import { mirrorConsole, surviveClosedOutput } from "./log/km-log.ts";
import { installAppMenu, setCompanionMenuChecked } from "./menu/app-menu.ts";
import { type Companion, createCompanion } from "./window/companion-window.ts";
import { buildCsp, installCspHeader } from "./window/content-security-policy.ts";
import { type DesktopServices, inertServices } from "./window/desktop-services.ts";
import { createMainWindow } from "./window/main-window.ts";
import { originOf } from "./window/origin.ts";
import { createPageAddresses } from "./window/page-addresses.ts";
import { registerRendererProtocol } from "./window/page-scheme.ts";

const { env, platform } = process;
const packaged = app.isPackaged;
const scriptFolder = import.meta.dirname;
const pageFolder = join(scriptFolder, "../renderer");
const devServerUrl = packaged ? undefined : env.ELECTRON_RENDERER_URL;

surviveClosedOutput();
mirrorConsole();
Object.assign(env, environmentDefaults(DESKTOP_ENVIRONMENT, env, homedir()));
applyUserDataDir(app, env);
applyDevAppName(app, env);
startMainCrashReports(app.getPath("userData"), appLocationRoots());
stopOnRefusedLaunchInput(
  {
    packaged,
    compiledChannel: RENDERER_CHANNEL.channel,
    environment: bakedDesktopEnvironment(scriptFolder),
    platform,
    argv: process.argv,
    env,
  },
  dialog.showErrorBox,
  process.exit,
);
trustSystemCertificates();

let secretStoreRequest: SecretStoreRequest = { kind: "production" };

/** For the entry script of the tests, which loads this one. No setting or variable leads here. */
export function requestSecretStore(request: SecretStoreRequest): void {
  secretStoreRequest = request;
}

let services: DesktopServices = inertServices(() => app.quit());

const testLabel = parseTestLabel(env.ORVANTA_TEST_LABEL);
const icon = nativeImage.createFromPath(join(scriptFolder, "../../build/icon.png"));
const windowParts = {
  newWindow: (options: BrowserWindowConstructorOptions) => new BrowserWindow(options),
  openInBrowser: (url: string) => inBackground(shell.openExternal(url), "[km] no browser opened:"),
  pages: createPageAddresses({ packaged, pageFolder, devServerUrl }),
  bridgeScript: join(scriptFolder, "../bridge/index.cjs"),
  testLabel,
};
const mainWindow = createMainWindow({
  ...windowParts,
  app,
  dialog,
  services: () => services,
  onShown: () => companion.restoreCompanion(),
  onGone: () => companion.destroyCompanionWindow(),
  icon,
  title: getAppTitle(packaged, env),
  accountKey: readControlPlaneConfig(env, { packaged }).clerkPublishableKey,
});
const companion: Companion = createCompanion({
  ...windowParts,
  screen,
  mainWindow,
  isQuitting: () => services.isQuitting(),
  setMenuChecked: (checked) => setCompanionMenuChecked(Menu.getApplicationMenu(), checked),
  showDockIcon: () => app.dock && inBackground(app.dock.show(), "[km] no dock icon:"),
});

const reveal = () => inBackground(mainWindow.reveal(), "[km] could not show the window:");

// First the lock: the account SDK warns without it.
const windowOpened = claimSingleInstance(app, reveal);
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
// The application lives on in the tray.
app.on("window-all-closed", () => undefined);

async function start(windowOpened: () => void): Promise<void> {
  if (await exitForRunningInstaller()) return;
  const toggleCompanion = (visible: boolean) =>
    inBackground(companion.toggleCompanionFromMenu(visible), "[companion] could not switch:");
  installAppMenu(platform, toggleCompanion, async (command) => {
    await mainWindow.reveal();
    mainWindow.live()?.webContents.send(bridge.onShortcutCommand.channel, command);
  });
  env.ORVANTA_LOCALE ||= app.getPreferredSystemLanguages()[0] ?? app.getSystemLocale();
  if (app.dock) dressDock(app.dock);

  try {
    services = await registerIpcHandlers({
      mainWindow,
      companion,
      scriptFolder,
      secretStoreRequest,
    });
  } catch (error) {
    console.error("[km] could not register IPC handlers:", error);
    answerFailedStart(error);
  }
  for (const warning of productionTargetWarnings(DESKTOP_ENVIRONMENT, env, homedir())) {
    console.warn(warning);
  }

  const policy = pagePolicy();
  if (packaged) {
    registerRendererProtocol({
      protocol,
      fetchFile: (url) => net.fetch(url),
      channel: RENDERER_CHANNEL,
      pageFolder,
      policy,
    });
  }
  installCspHeader(session.defaultSession, policy, RENDERER_CHANNEL.origin);

  mainWindow.create();
  windowOpened();
  inBackground(
    startUpdater(createPushToPage(mainWindow.live), services.setUpdateReady),
    "[km] auto-updater failed:",
  );
  inBackground(services.startBackgroundServices(), "[km] background services failed:");
  app.on("activate", reveal);
}

function dressDock(dock: Dock): void {
  // A package brings its own icon.
  if (!packaged && !icon.isEmpty()) dock.setIcon(icon);
  if (testLabel) dock.setBadge("TEST");
}

function pagePolicy(): string {
  const config = readControlPlaneConfig(env, { packaged });
  const controlPlaneOrigin = config.baseUrl ? originOf(config.baseUrl) : undefined;
  if (config.baseUrl && !controlPlaneOrigin) {
    console.error("[km] invalid control plane URL; leaving it out of the CSP");
  }
  return buildCsp(accountHostOf(config.clerkFrontendApi), {
    development: !packaged,
    devServerUrl,
    controlPlaneOrigin,
  });
}
