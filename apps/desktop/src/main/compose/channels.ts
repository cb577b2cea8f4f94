import { existsSync } from "node:fs";
import { app, dialog, ipcMain, shell } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { countPhones } from "../account/paired-devices.ts";
import { readProviderServices } from "../account/provider-sign-ins/provider-services.ts";
import { openAddress, openFolder, openProgram } from "../desktop/open-outside.ts";
import { remoteHqName } from "../hq-connection/active-hq/hq-switch.ts";
import { setCredentialAndRecordSetup } from "../hq-connection/management/provider-catalog.ts";
import { accountHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import { registerAccountChannels } from "../ipc/account-channels.ts";
import { type ChannelRegistry, createChannelRegistry } from "../ipc/channel-registry.ts";
import { registerCompanionChannels } from "../ipc/companion-channels.ts";
import { registerConnectedAccountChannels } from "../ipc/connected-account-channels.ts";
import { registerHqChannels } from "../ipc/hq-channels.ts";
import { registerHqVersionChannels } from "../ipc/hq-version-channels.ts";
import { registerPhoneChannels } from "../ipc/phone-channels.ts";
import { registerProviderSignInChannels } from "../ipc/provider-sign-in-channels.ts";
import { registerSettingsChannels } from "../ipc/settings-channels.ts";
import { registerWhatsAppPairingHandlers } from "../ipc/whatsapp-pairing-channels.ts";
import { readLogTail } from "../log/log-tail.ts";
import { createWhatsAppKeys } from "../messaging/whatsapp-keys.ts";
import { buildChannel } from "./bundle.ts";
import type { Services } from "./services.ts";

/** Opens the services to the pages. The order of the registrations has no meaning. */
export function openChannels(deps: Services): ChannelRegistry {
  const { home, localHq, connection, account, watch, tray, mainWindow } = deps;
  const { settings, folder } = home;
  const markSetupCompleted = home.setup.mark;
  const openBrowser = (address: string) => openProgram(address, shell);
  const channels = createChannelRegistry({
    raw: ipcMain,
    isCompanionSender: deps.companion.isCompanionSender,
    isMainWindowSender: (sender) => mainWindow.live()?.webContents.id === sender.id,
    onAbsence: watch.noteAbsence,
  });
  openApplication(channels, deps);
  registerSetupIpcHandlers(channels, deps);
  openHqChoice(channels, deps);
  registerSettingsChannels(channels, settings);
  registerCompanionChannels(channels, deps.companion, settings);
  registerAccountChannels(channels, {
    ...account,
    broker: deps.controlPlane.token,
    keychainOpened: deps.keychainOpened,
    activeHqId: folder.hqId,
    readSettings: settings.get,
  });
  registerPhoneChannels(channels, deps.phones);
  channels.handle(bridge.devicesList, async () => {
    const devices = await account.devices.list();
    tray.setPhones(countPhones(devices));
    return devices;
  });
  channels.handle(bridge.devicesRevoke, account.devices.revoke);
  channels.handle(bridge.signersActiveCount, async () => {
    const signers = await account.client.listSigners();
    return signers.filter(({ status }) => status === "active").length;
  });
  registerHqVersionChannels(channels, {
    ...localHq,
    hqId: folder.hqId,
    restartHq: () => localHq.hq.restartAnyway().finally(watch.pushStatus),
    refreshChat: watch.refreshChat,
  });
  registerProviderSignInChannels(channels, {
    services: readProviderServices(process.env),
    openBrowser,
    hq: connection.activeHq.client,
    hqProfile: connection.activeHq.profile,
    markSetupCompleted,
  });
  registerConnectedAccountChannels(channels, {
    hq: connection.activeHq.client,
    openBrowser,
  });
  const whatsAppKeys = createWhatsAppKeys();
  registerWhatsAppPairingHandlers(channels, {
    onPairing: whatsAppKeys.onPairing,
    hq: connection.activeHq.client,
    hqProfile: connection.activeHq.profile,
    page: () => mainWindow.live()?.webContents,
    push: deps.push,
  });
  registerHqChannels(channels, connection, {
    onAgentsCounted: tray.setAgents,
    onSignInChanged: watch.forgetConnector,
    saveCredential: (hq, key, value) =>
      setCredentialAndRecordSetup(hq, key, value, markSetupCompleted),
    onCredentialsListed: whatsAppKeys.endLeftBehind,
  });
  return channels;
}

/** The application itself, and the desktop around it. */
function openApplication(channels: ChannelRegistry, deps: Services): void {
  const { update, usage } = deps;
  const { folder, settings, drafts, kmLog, hqLog, logsFolder } = deps.home;
  const build = { version: app.getVersion(), channel: buildChannel() };
  channels.handle(bridge.getVersion, () => build.version);
  channels.handle(bridge.getBuildInfo, () => build);
  channels.handle(bridge.updateReadyVersion, update.updateReadyVersion);
  channels.handle(bridge.updateRestart, update.confirmRestartForUpdate);

  channels.handle(bridge.openExternal, (address) => openAddress(address, logsFolder, shell));
  channels.handle(bridge.openPath, (path) => openFolder(path, shell));
  channels.handle(bridge.dialogOpenDirectory, async () => {
    const { filePaths } = await dialog.showOpenDialog({
      properties: ["openDirectory", "createDirectory"],
    });
    return filePaths[0] ?? null;
  });

  const logOf = (source: unknown) => (source === "km" ? kmLog : hqLog);
  channels.handle(bridge.logsRead, (source, tailLines = 500) =>
    readLogTail(logOf(source), tailLines).catch(() => `No ${source} logs found yet.`),
  );
  channels.handle(bridge.logsPaths, () => ({ km: kmLog, gateway: hqLog, dataDir: folder.dir }));
  // An HQ that never started has no log; the application's own says why.
  channels.handle(bridge.logsReveal, (which) =>
    shell.showItemInFolder(existsSync(logOf(which)) ? logOf(which) : kmLog),
  );

  const hqName = async () => {
    const profile = await deps.connection.activeHq.profile();
    return profile.mode === "local" ? folder.hqId : remoteHqName(profile);
  };
  channels.handle(bridge.draftsRead, async () => ({
    hq: await hqName(),
    // Drafts that can't be read aren't overwritten either, so none is lost.
    drafts: await drafts.read().catch((error: unknown) => {
      console.error("[drafts] could not be read:", error);
      return {};
    }),
  }));
  channels.handle(bridge.draftsHq, hqName);
  channels.on(bridge.draftsWrite, drafts.write);

  const { flow, closeAsk } = deps.quit;
  const saveCloseSheetSeen = (closeSheetSeen: boolean) => settings.set({ closeSheetSeen });
  channels.on(bridge.appCloseAck, closeAsk.ack);
  channels.handle(bridge.appQuit, flow.quitAlone);
  channels.handle(bridge.appHideToTray, deps.mainWindow.hide);
  channels.handle(bridge.appQuitWithHq, (options) =>
    flow.quitHqFromTray(async () => {
      if (options?.remember === true) await saveCloseSheetSeen(true);
    }),
  );
  channels.handle(bridge.appSetCloseSheetSeen, (seen) => saveCloseSheetSeen(seen === true));

  const { analytics } = usage;
  channels.handle(bridge.analyticsTrack, (event, properties) => analytics.track(event, properties));
  channels.handle(bridge.analyticsFlags, analytics.flags);
  channels.handle(bridge.analyticsGetPreference, analytics.getPreference);
  channels.handle(bridge.analyticsSetEnabled, (enabled) => {
    if (typeof enabled !== "boolean") throw new Error("Invalid analytics preference");
    return analytics.savePreference(enabled);
  });
  channels.handle(bridge.reportError, usage.reportPageError);
}

/** The first run, and how the HQ of this computer comes to be and is given up. */
function registerSetupIpcHandlers(channels: ChannelRegistry, deps: Services): void {
  const { setup, ownHq } = deps;
  channels.handle(bridge.setupStatus, setup.readStatus);
  channels.handle(bridge.setupFacts, (options) => setup.readFacts(options?.afterHq === true));
  channels.handle(bridge.setupCompleteLater, deps.home.setup.mark);
  channels.handle(bridge.setupEnsureGateway, setup.ensureHq);
  channels.handle(bridge.secretStoreRecover, setup.recoverStore);
  channels.handle(bridge.hqKeychainItemExists, (account) =>
    setup.keychainItemExists(typeof account === "string" && account ? account : undefined),
  );
  channels.handle(bridge.hqCreate, ownHq.createHq);
  channels.handle(bridge.hqReset, ownHq.resetHq);
  channels.handle(bridge.hqUseNewHq, () =>
    ownHq.switchToNewHq().catch((error: unknown) => {
      console.error("[hq] new HQ folder failed:", error);
      throw new Error("orvanta could not make a new HQ folder. Try again.", { cause: error });
    }),
  );
  channels.handle(bridge.hqReturn, ownHq.returnToOwnHq);
}

/** Which HQ the pages work with, how it is, and the ways to another one. */
function openHqChoice(channels: ChannelRegistry, deps: Services): void {
  const { hqChoice, ownHq, localHq, account } = deps;
  const { chatTokenNotice } = localHq;
  channels.handle(bridge.gatewayGetStatus, deps.watch.status);
  channels.handle(bridge.gatewayGivenUpFor, localHq.givenUpFor);
  channels.handle(bridge.gatewayName, deps.tray.refreshLabel);
  channels.handle(
    bridge.hqLabel,
    async () =>
      (await account.readUnsentName()) ??
      (await accountHqLabel({ ...account, ...account.client })) ??
      localHq.readLocalLabel(),
  );
  channels.handle(bridge.chatTokenNotice, chatTokenNotice.isOpen);
  channels.handle(bridge.dismissChatTokenNotice, chatTokenNotice.close);
  channels.handle(bridge.hqOthers, ownHq.otherHqs.offered);
  channels.handle(bridge.hqOthersRunning, ownHq.otherHqs.running);
  channels.handle(bridge.hqUseOther, ownHq.chooseOther);
  channels.handle(bridge.hqStopOther, ownHq.stopOther);
  channels.handle(bridge.gatewayConnectionGet, deps.connection.activeHq.connectionStatus);
  channels.handle(bridge.gatewayConnectionUseLocal, hqChoice.useLocal);
  channels.handle(bridge.gatewayConnectionTest, hqChoice.test);
  channels.handle(bridge.gatewayConnectionSaveRelay, hqChoice.save);
  channels.handle(bridge.gatewayDeployVps, hqChoice.deploy);
  channels.handle(bridge.gatewayDeployment, hqChoice.deployment);
  channels.handle(bridge.gatewayDeploymentEnd, hqChoice.deploymentEnd);
  channels.handle(bridge.gatewayUseDeployed, hqChoice.useDeployed);
  channels.handle(bridge.gatewayConnectionKeep, hqChoice.stay);
}
