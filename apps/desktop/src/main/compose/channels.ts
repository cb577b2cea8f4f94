import { app, ipcMain, shell } from "electron";
import { readProviderServices } from "../account/provider-sign-ins/provider-services.ts";
import { setCredentialAndRecordSetup } from "../account/provider-sign-ins/save-credential.ts";
import { openSignIn } from "../desktop/open-outside.ts";
import { readHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import { registerAccountChannels } from "../ipc/account-channels.ts";
import { type ChannelRegistry, createChannelRegistry } from "../ipc/channel-registry.ts";
import { registerCompanionChannels } from "../ipc/companion-channels.ts";
import { registerConnectedAccountChannels } from "../ipc/connected-account-channels.ts";
import { registerDesktopChannels } from "../ipc/desktop-channels.ts";
import { registerDeviceChannels } from "../ipc/device-channels.ts";
import { registerDraftChannels } from "../ipc/draft-channels.ts";
import { registerHqChannels } from "../ipc/hq-channels.ts";
import { registerHqChoiceChannels } from "../ipc/hq-choice-channels.ts";
import { registerLocalHqChannels } from "../ipc/local-hq-channels.ts";
import { registerLogChannels } from "../ipc/log-channels.ts";
import { registerOwnHqChannels } from "../ipc/own-hq-channels.ts";
import { registerPhoneChannels } from "../ipc/phone-channels.ts";
import { registerProviderSignInChannels } from "../ipc/provider-sign-in-channels.ts";
import { registerQuitChannels } from "../ipc/quit-channels.ts";
import { registerSettingsChannels } from "../ipc/settings-channels.ts";
import { registerSetupIpcHandlers } from "../ipc/setup-channels.ts";
import { registerUpdateChannels } from "../ipc/update-channels.ts";
import { registerUsageDataChannels } from "../ipc/usage-data-channels.ts";
import { registerWhatsAppPairingHandlers } from "../ipc/whatsapp-pairing-channels.ts";
import { createWhatsAppKeys } from "../messaging/whatsapp-keys.ts";
import { buildChannel } from "./bundle.ts";
import type { Services } from "./services.ts";

/** Opens the services to the pages. The order of the registrations has no meaning. */
export function openChannels(deps: Services): ChannelRegistry {
  const { home, localHq, connection, account, watch, setup, tray, quit, mainWindow } = deps;
  const { settings, folder, logsFolder } = home;
  const markSetupCompleted = home.setup.mark;
  const openBrowser = (address: string) => openSignIn(address, shell);
  const channels = createChannelRegistry({
    raw: ipcMain,
    isCompanionSender: deps.companion.isCompanionSender,
    isMainWindowSender: (sender) => mainWindow.live()?.webContents.id === sender.id,
    onAbsence: watch.noteAbsence,
  });

  registerDesktopChannels(channels, {
    build: {
      version: app.getVersion(),
      channel: buildChannel(),
    },
    logsFolder,
  });
  registerSettingsChannels(channels, settings);
  registerDraftChannels(channels, {
    drafts: home.drafts,
    localHqId: folder.hqId,
    profile: connection.activeHq.profile,
  });
  registerUsageDataChannels(channels, deps.usage);
  registerUpdateChannels(channels, deps.update);
  registerCompanionChannels(channels, deps.companion, settings);
  registerLogChannels(channels, {
    ...home,
    hqFolder: folder.dir,
    showInFolder: (path) => shell.showItemInFolder(path),
  });
  registerQuitChannels(channels, {
    closeAsk: quit.closeAsk,
    quitFlow: quit.flow,
    hideToTray: mainWindow.hide,
    saveCloseSheetSeen: (closeSheetSeen) => settings.set({ closeSheetSeen }),
  });
  registerAccountChannels(channels, {
    ...account,
    broker: deps.controlPlane.token,
    keychainOpened: deps.keychainOpened,
    activeHqId: folder.hqId,
    readSettings: settings.get,
  });
  registerDeviceChannels(channels, { ...account, onPhonesCounted: tray.setPhones });
  registerPhoneChannels(channels, deps.phones);
  registerLocalHqChannels(channels, {
    ...localHq,
    ...watch,
    activeHq: connection.activeHq,
    name: tray.refreshLabel,
    label: async () =>
      (await account.readUnsentName()) ??
      readHqLabel({ ...localHq, ...account, ...account.client }),
  });
  registerHqChoiceChannels(channels, deps.hqChoice);
  registerSetupIpcHandlers(channels, { ...setup, markCompleted: markSetupCompleted });
  registerOwnHqChannels(channels, {
    ...localHq,
    ...deps.ownHq,
    hqId: folder.hqId,
    settings,
    restartHq: () => localHq.hq.restart().finally(watch.pushStatus),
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
