import type {
  App,
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Dialog,
  MessageBoxOptions,
  NativeImage,
  Screen,
} from "electron";
import { ACCOUNT_KEY_ARG } from "../../shared/app.ts";
import { testLabelArgs, withTestLabel } from "../../shared/test-label.ts";
import { inBackground } from "../lib/in-background.ts";
import type { DesktopServices } from "./desktop-services.ts";
import type { PageAddresses } from "./page-addresses.ts";
import { bringOntoDisplay, sizeOn } from "./window-bounds.ts";
import { installWindowRecovery } from "./window-recovery.ts";

export type MainWindow = ReturnType<typeof createMainWindow>;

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
  /** The window came onto the desktop, or was closed. One that its user minimised is still there. */
  readonly onShown: () => void;
  readonly onGone: () => void;
  readonly pages: PageAddresses;
  /** For Windows and Linux, where each window has its own. */
  readonly icon: NativeImage;
  readonly title: string;
  readonly testLabel: string | null;
  readonly accountKey: string;
}

export function createMainWindow(deps: MainWindowDeps) {
  const { app, services } = deps;
  let current: BrowserWindow | undefined;
  /** A minimised window isn't visible either, but it is there. */
  let isInTray = false;
  /** The window while it exists; a closed one is gone. */
  const live = () => (current && !current.isDestroyed() ? current : undefined);

  /** Asks on the window while it is in use, otherwise on its own; answers the button's index. */
  const ask = async (question: MessageBoxOptions): Promise<number> => {
    // On macOS a box of its own stops the whole main process until somebody answers, and one on a
    // window that is covered stays behind it.
    if (app.dock && !live()?.isFocused()) await reveal();
    // Elsewhere a box is hidden with its minimised window, and Wayland doesn't tell which that is.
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

    window.once("ready-to-show", () => {
      if (window.isDestroyed()) return;
      window.show();
      deps.onShown();
    });
    // Only Windows sends it.
    window.on("session-end", () => services().allowSystemEnd());
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument, url }) => {
      // A link that leads outside is cancelled later; the page then stays and keeps what it watches.
      if (isMainFrame && !isSameDocument && deps.pages.isOwn(url)) services().releasePage();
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
    window.on("restore", deps.onShown);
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

  /** Leaves only the tray icon; without one the window is minimised. */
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
      // GNOME would bring the companion to the front in place of this window, as the one it sees.
      deps.onGone();
      return;
    }
    window.hide();
    isInTray = true;
    deps.onGone();
    app.dock?.hide();
    services().onWindowHidden();
  };

  /** Brings the window to the front, made anew when it is gone. */
  const reveal = async (): Promise<void> => {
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
    if (isInTray || !window.isVisible() || process.platform !== "win32") window.show();
    isInTray = false;
    window.focus();
    deps.onShown();
  };

  return { live, create, ask, reveal, hide };
}

const mainWindowOptions = (deps: MainWindowDeps): BrowserWindowConstructorOptions => ({
  ...sizeOn(deps.screen.getAllDisplays()),
  title: withTestLabel(deps.title, deps.testLabel),
  ...(deps.icon.isEmpty() ? {} : { icon: deps.icon }),
  show: false,
  autoHideMenuBar: true,
  backgroundColor: "#0a0a0a",
});
