import { join } from "node:path";
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  dialog,
  Menu,
  nativeImage,
  screen,
  shell,
} from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import type { ShortcutCommand } from "../../shared/shortcuts.ts";
import { parseTestLabel } from "../../shared/test-label.ts";
import { readControlPlaneConfig } from "../account/control-plane-config.ts";
import { getAppTitle } from "../launch/app-title.ts";
import { inBackground } from "../lib/in-background.ts";
import { createPushToPage } from "../lib/push-to-page.ts";
import { installAppMenu, setCompanionMenuChecked } from "../menu/app-menu.ts";
import { type Companion, createCompanion } from "../window/companion-window.ts";
import type { DesktopServices } from "../window/desktop-services.ts";
import { createMainWindow } from "../window/main-window.ts";
import { installNavigationGuards } from "../window/navigation-guards.ts";
import { createPageAddresses } from "../window/page-addresses.ts";
import { devServerUrl, pageFolder } from "./pages.ts";

/** The two windows, with the menu and the dock that lead to them. Neither is open yet. */
export function prepareWindows(
  scriptFolder: string,
  services: () => DesktopServices,
  channelsOpen: Promise<void>,
) {
  const { env } = process;
  const packaged = app.isPackaged;
  const testLabel = parseTestLabel(env.ORVANTA_TEST_LABEL);
  const icon = nativeImage.createFromPath(join(scriptFolder, "../../build/icon.png"));
  const pages = createPageAddresses({
    packaged,
    pageFolder: pageFolder(scriptFolder),
    devServerUrl: devServerUrl(),
  });
  const openInBrowser = (url: string) =>
    inBackground(shell.openExternal(url), "[km] no browser opened:");

  /** Its page has nothing but the bridge, and never leaves our own pages. */
  const newWindow = (options: BrowserWindowConstructorOptions, pageArguments: string[]) => {
    const window = new BrowserWindow({
      ...options,
      webPreferences: {
        preload: join(scriptFolder, "../bridge/index.cjs"),
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        // It would underline words, and no menu corrects them.
        spellcheck: false,
        additionalArguments: pageArguments,
      },
    });
    installNavigationGuards(window.webContents, pages.isOwn, openInBrowser);
    window.on("page-title-updated", (event) => event.preventDefault());
    return window;
  };
  const both = { newWindow, pages, testLabel, screen };

  const mainWindow = createMainWindow({
    ...both,
    app,
    dialog,
    services,
    channelsOpen,
    onShown: () => companion.restoreCompanion(),
    onGone: () => companion.destroyCompanionWindow(),
    icon,
    title: getAppTitle(packaged, env),
    accountKey: readControlPlaneConfig(env, { packaged }).clerkPublishableKey,
  });
  const companion: Companion = createCompanion({
    ...both,
    mainWindow,
    isQuitting: () => services().isQuitting(),
    setMenuChecked: (checked) => setCompanionMenuChecked(Menu.getApplicationMenu(), checked),
    showDockIcon: () => app.dock && inBackground(app.dock.show(), "[km] no dock icon:"),
  });
  const push = createPushToPage(mainWindow.live);

  return {
    mainWindow,
    companion,
    push,
    revealMainWindow: () => inBackground(mainWindow.reveal(), "[km] could not show the window:"),
    installMenu(): void {
      const toggleCompanion = (visible: boolean) =>
        inBackground(companion.toggleCompanionFromMenu(visible), "[companion] could not switch:");
      const runShortcut = async (command: ShortcutCommand) => {
        await mainWindow.reveal();
        push(bridge.onShortcutCommand, command);
      };
      const quitWithHq = () => inBackground(services().quitHqFromTray(), "[quit] could not quit:");
      installAppMenu(process.platform, toggleCompanion, runShortcut, quitWithHq);
    },
    markDock(): void {
      // A package brings its own icon.
      if (!packaged && !icon.isEmpty()) app.dock?.setIcon(icon);
      if (testLabel) app.dock?.setBadge("TEST");
    },
  };
}
