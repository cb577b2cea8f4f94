import type {
  App,
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Dialog,
  Display,
  MessageBoxOptions,
  NativeImage,
  Screen,
  Size,
} from "electron";
import { ACCOUNT_KEY_ARG } from "../../shared/app.ts";
import { testLabelArgs, withTestLabel } from "../../shared/test-label.ts";
import { inBackground } from "../lib/in-background.ts";
import type { DesktopServices } from "./desktop-services.ts";
import type { PageAddresses } from "./page-addresses.ts";
import { installWindowRecovery } from "./window-recovery.ts";

export interface MainWindow {
  /** The window while it exists; a closed one is gone. */
  live(): BrowserWindow | undefined;
  create(): void;
  /** Brings the window to the front, made anew when it is gone. */
  reveal(): Promise<void>;
  /** Leaves only the tray icon; without one the window is minimised. */
  hide(): void;
  /** Asks on the window while it is in use, otherwise on its own; answers the button's index. */
  ask(question: MessageBoxOptions): Promise<number>;
}

export interface MainWindowDeps {
  readonly app: App;
  readonly dialog: Dialog;
  readonly screen: Pick<Screen, "getAllDisplays">;
  readonly newWindow: (
    options: BrowserWindowConstructorOptions,
    pageArguments: string[],
  ) => BrowserWindow;
  readonly services: () => DesktopServices;
  /** The page loads only then, so that whatever it calls is there. */
  readonly channelsOpen: Promise<void>;
  /** The window came onto the desktop, or left it for the tray or for good. Minimised, it is still there. */
  readonly onShown: () => void;
  readonly onGone: () => void;
  readonly pages: PageAddresses;
  /** For Windows and Linux, where each window has its own. */
  readonly icon: NativeImage;
  readonly title: string;
  readonly testLabel: string | null;
  readonly accountKey: string;
}

export function createMainWindow(deps: MainWindowDeps): MainWindow {
  const { app, services } = deps;
  let current: BrowserWindow | undefined;
  const live = () => (current && !current.isDestroyed() ? current : undefined);

  const ask = async (question: MessageBoxOptions) => {
    // On macOS a box of its own stops the whole main process until somebody answers, and one on a
    // window that is covered stays behind it.
    if (app.dock && !live()?.isFocused()) await reveal();
    // Elsewhere it is hidden with a minimised window, and Wayland doesn't tell which one is.
    const window = app.dock || live()?.isFocused() ? live() : undefined;
    const box = window
      ? deps.dialog.showMessageBox(window, question)
      : deps.dialog.showMessageBox(question);
    return (await box).response;
  };

  const create = () => {
    const window = deps.newWindow(mainWindowOptions(deps), [
      ...testLabelArgs(deps.testLabel),
      `${ACCOUNT_KEY_ARG}${deps.accountKey}`,
    ]);
    current = window;
    const page = window.webContents;
    const pageId = page.id;

    window.once("ready-to-show", () => {
      if (window.isDestroyed()) return;
      window.show();
      deps.onShown();
    });
    // Only Windows sends it.
    window.on("session-end", () => services().allowSystemEnd());
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument, url }) => {
      // A link that leads outside is cancelled later; the page then stays and keeps what it watches.
      if (isMainFrame && !isSameDocument && deps.pages.isOwn(url)) services().releasePage(pageId);
    });
    installWindowRecovery(window, {
      ask,
      quit: () =>
        services()
          .quitHqFromTray()
          .catch((error) => console.error("[quit] could not quit:", error)),
      isQuitting: () => services().isQuitting(),
    });
    window.on("close", (event) => {
      if (services().isQuitting()) return;
      event.preventDefault();
      services().requestClose();
    });
    window.on("closed", () => {
      deps.onGone();
      services().releasePage();
      current = undefined;
    });
    inBackground(
      deps.channelsOpen.then(() => window.loadURL(deps.pages.main)),
      "[km] could not load the page:",
    );
  };

  const hide = () => {
    const window = live();
    if (!window) return;
    if (app.dock && window.isFullScreen()) {
      // Hidden right away, it would leave its screen on macOS behind, black and empty.
      window.once("leave-full-screen", hide);
      window.setFullScreen(false);
      return;
    }
    if (!services().hasTray()) {
      window.minimize();
      return;
    }
    window.hide();
    deps.onGone();
    app.dock?.hide();
    services().onWindowHidden();
  };

  const reveal = async () => {
    const window = live();
    if (!window) {
      if (app.isReady()) create();
      return;
    }
    // It may still be leaving the full screen in order to hide.
    window.off("leave-full-screen", hide);
    const wasThere = window.isVisible();
    if (window.isMinimized()) window.restore();
    if (!wasThere) bringOntoDisplay(window, deps.screen.getAllDisplays());
    // An icon that is there already would take the keyboard from the window for a moment.
    if (!wasThere || !app.dock?.isVisible()) await app.dock?.show();
    // Windows would take a visible one out of the part of the screen that it was snapped to.
    if (!wasThere || process.platform !== "win32") window.show();
    window.focus();
    deps.onShown();
  };

  return { live, create, ask, reveal, hide };
}

/** On Linux the desktop puts a title bar on top of a window, which its height doesn't count. */
const titleBarHeight = () => (process.platform === "linux" ? 40 : 0);

const within = ({ width, height }: Size, displays: readonly Display[]): Size => ({
  width: Math.min(width, ...displays.map(({ workAreaSize }) => workAreaSize.width)),
  height: Math.min(
    height,
    ...displays.map(({ workAreaSize }) => workAreaSize.height - titleBarHeight()),
  ),
});

/**
 * At 200 % a display may be smaller than what the window would like to have at least. And Windows lets
 * it stick out of the display that it opens on, with the message box at its lower end.
 */
function sizeOn(displays: readonly Display[]) {
  const primary = displays.filter(({ bounds }) => bounds.x === 0 && bounds.y === 0);
  const least = within({ width: 800, height: 600 }, displays);
  return {
    ...within({ width: 1200, height: 800 }, primary),
    minWidth: least.width,
    minHeight: least.height,
  };
}

/** What the desktop lays around a window without showing it, or lets stick out by design. */
const EDGE = 16;

/**
 * Systems move only what can be seen from a display that is unplugged, and no window in the tray. One
 * from a larger display would hide its message box below the edge of a smaller one.
 */
function bringOntoDisplay(window: BrowserWindow, displays: readonly Display[]): void {
  const { x, y, width, height } = window.getBounds();
  const displayAt = (left: number, top: number) =>
    displays.find(
      ({ bounds }) =>
        left >= bounds.x &&
        left < bounds.x + bounds.width &&
        top >= bounds.y &&
        top < bounds.y + bounds.height,
    );
  const middle = x + width / 2;
  const atTop = displayAt(middle, y + EDGE);
  const display = atTop ?? displays[0];
  if (!display || (atTop && displayAt(middle, y + height - EDGE))) return;
  const { workArea } = display;
  const size = within({ width, height }, [display]);
  const into = (at: number, start: number, room: number) =>
    Math.max(start, Math.min(at, start + room));
  window.setBounds({
    ...size,
    x: into(x, workArea.x, workArea.width - size.width),
    y: into(y, workArea.y, workArea.height - size.height - titleBarHeight()),
  });
}

const mainWindowOptions = (deps: MainWindowDeps): BrowserWindowConstructorOptions => ({
  ...sizeOn(deps.screen.getAllDisplays()),
  title: withTestLabel(deps.title, deps.testLabel),
  ...(deps.icon.isEmpty() ? {} : { icon: deps.icon }),
  show: false,
  autoHideMenuBar: true,
  backgroundColor: "#0a0a0a",
});
