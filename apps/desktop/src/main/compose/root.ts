import { existsSync } from "node:fs";
import { join } from "node:path";
import { app, autoUpdater, clipboard, ipcMain, powerMonitor, shell } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createAccountTokenBroker } from "../account/account-token-broker.ts";
import { createControlPlaneClient } from "../account/control-plane-client.ts";
import { readControlPlaneConfig } from "../account/control-plane-config.ts";
import { countPhones, createPairedDevices } from "../account/paired-devices.ts";
import { notify } from "../desktop/notify.ts";
import { createHqConnection } from "../hq-connection/hq-connection.ts";
import { prepareActiveHq } from "../hq-lifecycle/data-home/active-hq-folder.ts";
import { readBundleHome, readBundleName } from "../hq-lifecycle/data-home/bundle-values.ts";
import { localHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import { readHqMeta, takesLegacyBearers } from "../hq-lifecycle/data-home/hq-meta.ts";
import { applicationDataDir, desktopDir, profileHqHome } from "../hq-lifecycle/data-home/paths.ts";
import { createKeychainRetry } from "../hq-lifecycle/keychain/keychain-retry.ts";
import { createKeychainStore } from "../hq-lifecycle/keychain/keychain-store.ts";
import { resolveGatewayPorts } from "../hq-lifecycle/process/fixed-ports.ts";
import { readBundledHqVersion, resolveProjectRoot } from "../hq-lifecycle/process/hq-program.ts";
import { createHqSpawner } from "../hq-lifecycle/process/spawner.ts";
import { createSecretStoreLock } from "../hq-lifecycle/secrets/secret-store-lock.ts";
import { createSettingsStore } from "../hq-lifecycle/settings/settings-store.ts";
import { createStartGate } from "../hq-lifecycle/start-gate.ts";
import { GatewaySupervisor } from "../hq-lifecycle/supervisor/gateway-supervisor.ts";
import { createLocalHq } from "../hq-lifecycle/supervisor/local-hq.ts";
import { createChannelRegistry } from "../ipc/channel-registry.ts";
import { registerDesktopChannels } from "../ipc/desktop-channels.ts";
import { registerDeviceChannels } from "../ipc/device-channels.ts";
import { registerHqChannels } from "../ipc/hq-channels.ts";
import { registerLogChannels } from "../ipc/log-channels.ts";
import { createPushToPage } from "../ipc/push-to-page.ts";
import { registerQuitChannels } from "../ipc/quit-channels.ts";
import { registerSettingsChannels } from "../ipc/settings-channels.ts";
import { buildChannelOf } from "../launch/build-channel.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { inBackground } from "../lib/in-background.ts";
import { initKmLogging } from "../log/km-log.ts";
import { createCloseAsk } from "../quit/close-ask.ts";
import { createQuitFlow } from "../quit/quit-flow.ts";
import { stopHqForQuit } from "../quit/stop-hq.ts";
import { createHqTray } from "../tray/hq-tray.ts";
import { createTrayService } from "../tray/tray-service.ts";
import type { DesktopServices } from "../window/desktop-services.ts";
import type { MainWindow } from "../window/main-window.ts";

const SYSTEM_END_MS = 10_000;

/**
 * Builds every lasting service of the main process, wires them to one another and opens their
 * channels to the pages.
 */
export async function composeServices({
  mainWindow,
  scriptFolder,
}: {
  mainWindow: MainWindow;
  scriptFolder: string;
}): Promise<DesktopServices> {
  const { isPackaged } = app;
  const { resourcesPath, env } = process;
  const push = createPushToPage(mainWindow.live);

  const hqHome = profileHqHome(env, () => bundleInfo(readBundleHome));
  if (hqHome) {
    env.ORVANTA_HOME = hqHome;
    console.info(`[hq] KM_DATA_DIR is set: HQ folders live in ${hqHome}`);
  }
  const kmLog = join(desktopDir(), "km.log");
  initKmLogging(kmLog);
  const dataDir = applicationDataDir();
  const settings = createSettingsStore(dataDir);
  const folder = await prepareActiveHq(settings);
  const hqLabel = await localHqLabel(folder.dir);

  const hosted = readControlPlaneConfig(env, { packaged: isPackaged });
  const accountToken = createAccountTokenBroker({
    request(id) {
      if (!hosted.clerkPublishableKey || !mainWindow.live()) return false;
      push(bridge.onAccountTokenRequest, id);
      return true;
    },
  });
  const controlPlane = createControlPlaneClient(hosted.baseUrl, accountToken.getToken);

  const startGate = createStartGate(createSecretStoreLock());
  const keychain = createKeychainStore();
  const keychainRetry = createKeychainRetry({
    start: () => localHq.start(),
    isWaiting: () => supervisor.waitingForKeychain,
    onEnd: () => push(bridge.onSetupChanged),
  });
  const projectRoot = resolveProjectRoot({ isPackaged, resourcesPath, scriptDir: scriptFolder });
  const supervisor = new GatewaySupervisor({
    folder,
    adoptLegacyBearers: await takesLegacyBearers(folder.dir),
    projectRoot,
    bundledHqVersion: await readBundledHqVersion(projectRoot),
    controlPlaneUrl: hosted.baseUrl,
    ports: resolveGatewayPorts(),
    keychain,
    spawn: createHqSpawner({ isPackaged, resourcesPath }),
    onHqUpdated: ({ version }) =>
      notify("orvanta HQ updated", `${hqLabel} now uses HQ ${version}.`),
    onKeychainWait: keychainRetry.arm,
  });
  const localHq = createLocalHq(supervisor, startGate);

  const connection = createHqConnection({
    local: localHq,
    settings,
    remoteSecrets: keychain.getRemoteGatewaySecrets,
    dataDir,
    system: app,
    push,
  });

  const devices = createPairedDevices({
    client: controlPlane,
    getIssuedGateway: () => supervisor.getIssuedGateway(),
  });
  const tray = createTrayService({
    createTray: (state, onMenuOpen) =>
      createHqTray({
        iconFolder: isPackaged
          ? join(resourcesPath, "tray")
          : join(scriptFolder, "../../build/tray"),
        state,
        actions: {
          open: () => inBackground(mainWindow.reveal(), "[tray] open failed:"),
          copyName: () => clipboard.writeText(tray.label()),
          restartToUpdate: () => undefined,
          quitWithHq: () => inBackground(quitFlow.quitHqFromTray(), "[quit] could not quit:"),
        },
        onMenuOpen,
      }),
    hqName: async () => (await readHqMeta(folder.dir))?.displayName,
    countAgents: async () =>
      (await (await connection.activeHq.runningClient())?.listAgents())?.length,
    countPhones: async () => countPhones(await devices.list()),
    startBlocked: () => startGate.blocked !== null,
    isShuttingDown: () => startGate.shuttingDown,
    notify,
  });

  let cleaning: Promise<void> | undefined;
  const cleanUp = () => {
    startGate.beginShutdown();
    cleaning ??= connection.close();
    return cleaning;
  };
  const closeAsk = createCloseAsk(() => {
    push(bridge.onCloseRequested);
    return mainWindow.live() !== undefined;
  });
  const quitFlow = createQuitFlow({
    closeSheetSeen: async () => (await settings.get()).closeSheetSeen === true,
    hideToTray: mainWindow.hide,
    askPage: closeAsk.ask,
    noticeHqStopping: () => push(bridge.onHqStopping),
    stopHq: () => stopHqForQuit({ cleanUp, stop: () => supervisor.stop() }),
    quit: () => app.quit(),
    confirm: async (question) => (await mainWindow.ask(question)) === 1,
    hasTray: tray.exists,
    hqRuns: () =>
      startGate.blocked === null &&
      tray.pollerStatus() !== "unhealthy" &&
      existsSync(join(folder.dir, "ports.json")),
    windowFocused: () => mainWindow.live()?.isFocused() ?? false,
    windowExists: () => mainWindow.live() !== undefined,
    showWindow: mainWindow.reveal,
  });

  const channels = createChannelRegistry({
    raw: ipcMain,
    isCompanionSender: () => false,
    isMainWindowSender: (sender) => mainWindow.live()?.webContents.id === sender.id,
  });
  const logsFolder = join(folder.dir, "logs");
  const build = {
    version: app.getVersion(),
    channel: buildChannelOf({
      packaged: isPackaged,
      compiledChannel: RENDERER_CHANNEL.channel,
      bundleName: bundleInfo(readBundleName),
    }),
  };
  registerDesktopChannels(channels, { build, logsFolder });
  registerSettingsChannels(channels, settings);
  registerLogChannels(channels, {
    kmLog,
    hqLog: join(logsFolder, "hq.log"),
    hqFolder: folder.dir,
    showInFolder: (path) => shell.showItemInFolder(path),
  });
  registerQuitChannels(channels, {
    closeAsk,
    quitFlow,
    quit: () => app.quit(),
    hideToTray: mainWindow.hide,
    saveCloseSheetSeen: (closeSheetSeen) => settings.set({ closeSheetSeen }),
  });
  registerDeviceChannels(channels, { devices, onPhonesCounted: tray.setPhones });
  registerHqChannels(channels, connection, {
    onAgentsCounted: tray.setAgents,
    saveCredential: (hq, key, value) => hq.setCredential(key, value),
  });

  // In this order: the first decides, the others see what it decided.
  app.on("before-quit", quitFlow.onBeforeQuit);
  app.on("before-quit", () => {
    if (quitFlow.isQuitting()) tray.tearDown();
  });
  app.on("before-quit", () => {
    if (quitFlow.isQuitting()) inBackground(cleanUp(), "[km] quit clean-up failed:");
  });
  autoUpdater.on("before-quit-for-update", quitFlow.allowQuit);
  powerMonitor.on("shutdown", () => quitFlow.allowQuitFor(SYSTEM_END_MS));
  powerMonitor.on("resume", () => push(bridge.onChatReconnectNow));
  powerMonitor.on("unlock-screen", keychainRetry.poke);
  app.on("browser-window-focus", keychainRetry.poke);

  return {
    async startBackgroundServices() {
      tray.start();
      await localHq.start();
      await connection.runtime.connect();
    },
    isQuitting: quitFlow.isQuitting,
    quitHqFromTray: quitFlow.quitHqFromTray,
    onWindowHidden: tray.onWindowHidden,
    requestClose: quitFlow.requestClose,
    hasTray: tray.exists,
    allowSystemEnd: () => quitFlow.allowQuitFor(SYSTEM_END_MS),
    setUpdateReady: () => undefined,
    releasePage: connection.releasePage,
  };
}

/** A packaged application on macOS says more about itself in its bundle. */
const bundleInfo = (read: (infoPlist: string) => string | null): string | null =>
  app.isPackaged && process.platform === "darwin"
    ? read(join(process.resourcesPath, "../Info.plist"))
    : null;
