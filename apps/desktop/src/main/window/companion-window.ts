import type { BrowserWindow, BrowserWindowConstructorOptions, Point, Screen } from "electron";
import { COMPANION_WINDOW_ARG } from "../../shared/app.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import type { DesktopSettings } from "../../shared/settings.ts";
import { withTestLabel } from "../../shared/test-label.ts";
import { inBackground } from "../lib/in-background.ts";
import { createPushToPage } from "../lib/push-to-page.ts";
import { quietTimeout } from "../lib/timers.ts";
import { COMPANION_WINDOW_SIZE, clampToVisible, defaultCorner } from "./companion-position.ts";
import type { MainWindow, MainWindowDeps } from "./main-window.ts";
import type { PageAddresses } from "./page-addresses.ts";
import { createReloadLimit } from "./window-recovery.ts";

type StoredPosition = Pick<DesktopSettings, "companionWindowPos">;

interface PositionSettings {
  get(): Promise<StoredPosition>;
  set(patch: StoredPosition): Promise<void>;
}

/** Linux tells of every step of a drag, and never of its end. */
const DRAG_SETTLED_MS = 300;

export type Companion = ReturnType<typeof createCompanion>;

/** The pet's window. The main window's page decides whether it is wanted and what it shows. */
export function createCompanion(deps: {
  readonly newWindow: MainWindowDeps["newWindow"];
  readonly pages: PageAddresses;
  readonly testLabel: string | null;
  readonly screen: Pick<Screen, "getAllDisplays" | "getPrimaryDisplay">;
  readonly mainWindow: Pick<MainWindow, "live" | "reveal">;
  readonly isQuitting: () => boolean;
  readonly setMenuChecked: (checked: boolean) => void;
  readonly showDockIcon: () => void;
}) {
  const { mainWindow, screen } = deps;
  let current: BrowserWindow | undefined;
  /** The page's last "show", with the settings that hold the position. It outlasts a stay in the tray. */
  let wanted: PositionSettings | undefined;
  /** The window is there, or about to be. */
  let isOpen = false;
  /** Known before the settings file has it. */
  let movedTo: Point | undefined;

  const live = () => (current && !current.isDestroyed() ? current : undefined);
  const pushToMain = createPushToPage(mainWindow.live);
  const sendCompanionCommand = (command: "show" | "hide") =>
    pushToMain(bridge.onCompanionCommand, command);

  function mainIsOnDesktop(): boolean {
    const window = mainWindow.live();
    return !!window && (window.isVisible() || window.isMinimized());
  }

  function setOpen(value: boolean): void {
    isOpen = value;
    deps.setMenuChecked(value);
  }

  /** The main window is back: so is the companion, if it is wanted. */
  function restoreCompanion(): void {
    if (!wanted || !mainIsOnDesktop()) return;
    setOpen(true);
    if (!live()) inBackground(createCompanionWindow(wanted), "[companion] could not open:");
  }

  /** Closes the window; the page's wish stays. */
  function destroyCompanionWindow(): void {
    setOpen(false);
    live()?.destroy();
    current = undefined;
  }

  async function createCompanionWindow(settings: PositionSettings): Promise<void> {
    const { companionWindowPos } = await settings.get();
    if (live() || !isOpen) return;

    const position = clampToVisible(
      movedTo ?? companionWindowPos ?? defaultCorner(screen.getPrimaryDisplay().workArea),
      screen.getAllDisplays().map(({ bounds }) => bounds),
    );
    const window = deps.newWindow(companionWindowOptions(position, deps.testLabel), [
      COMPANION_WINDOW_ARG,
    ]);
    current = window;

    window.setAlwaysOnTop(true, "floating");
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true });
    // On macOS the last call has taken the application out of the dock.
    deps.showDockIcon();
    onDragSettled(window, position, (place) => {
      movedTo = place;
      // A position that is lost costs the user one more drag.
      settings.set({ companionWindowPos: place }).catch(() => {});
    });
    window.once("ready-to-show", () => {
      if (!window.isDestroyed()) window.showInactive();
    });
    // Only a key or the desktop asks this window to close, which is the user's way to hide it.
    window.on("close", () => {
      if (deps.isQuitting()) return;
      wanted = undefined;
      setOpen(false);
      sendCompanionCommand("hide");
    });
    const mayReload = createReloadLimit();
    window.webContents.on("render-process-gone", (_event, { reason }) => {
      if (reason === "clean-exit" || deps.isQuitting()) return;
      if (mayReload()) return window.webContents.reload();
      destroyCompanionWindow();
      // Otherwise the page would take the window for shown, and the menu couldn't bring it back.
      sendCompanionCommand("hide");
    });
    window.webContents.on("did-finish-load", () => pushToMain(bridge.onCompanionReplayRequest));
    await window.loadURL(deps.pages.companion).catch((error: unknown) => {
      if (!window.isDestroyed()) throw error;
    });
  }

  return {
    restoreCompanion,
    destroyCompanionWindow,
    sendCompanionCommand,
    setCompanionVisible(visible: boolean, settings: PositionSettings): void {
      wanted = visible ? settings : undefined;
      if (visible) restoreCompanion();
      else destroyCompanionWindow();
    },
    isCompanionSender: ({ id }: { readonly id: number }): boolean => live()?.webContents.id === id,
    forwardPet: (selection: unknown) => createPushToPage(live)(bridge.onCompanionPet, selection),
    async toggleCompanionFromMenu(visible: boolean): Promise<void> {
      // The checkbox follows the window, not the click.
      deps.setMenuChecked(isOpen);
      if (!mainIsOnDesktop()) await mainWindow.reveal();
      sendCompanionCommand(visible ? "show" : "hide");
    },
  };
}

function onDragSettled(window: BrowserWindow, from: Point, listener: (place: Point) => void): void {
  let settled = from;
  let latest = from;
  let cancel = () => {};
  const settle = () => {
    cancel();
    if (latest.x === settled.x && latest.y === settled.y) return;
    settled = latest;
    listener(settled);
  };
  window.on("move", () => {
    const { x, y } = window.getBounds();
    latest = { x, y };
    cancel();
    cancel = quietTimeout(settle, DRAG_SETTLED_MS);
  });
  window.on("closed", settle);
}

const companionWindowOptions = (
  position: Point,
  testLabel: string | null,
): BrowserWindowConstructorOptions => ({
  ...position,
  width: COMPANION_WINDOW_SIZE,
  height: COMPANION_WINDOW_SIZE,
  title: withTestLabel("Desktop companion", testLabel),
  show: false,
  frame: false,
  transparent: true,
  resizable: false,
  // After a drag it has the keyboard. Keys and double clicks would lay it over everything, or put it
  // away where nobody finds it: it has no button in the taskbar.
  fullscreenable: false,
  maximizable: false,
  minimizable: false,
  skipTaskbar: true,
  hasShadow: false,
  alwaysOnTop: true,
});
