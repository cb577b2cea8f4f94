import { app } from "../app.ts";
import { runningBrowser } from "../browser-process.ts";
import { openWindows } from "../open-windows.ts";

export interface ControlCall {
  id: number;
  operation: keyof Operations;
  args: unknown[];
}

export type Operations = typeof operations;

/** What a hand would do at the desktop, and what an eye would see. */
export const operations = {
  windows: () =>
    Array.from(openWindows, (window) => ({
      id: window.id,
      title: window.getTitle(),
      url: window.webContents.getURL(),
      visible: window.isVisible(),
      minimized: window.isMinimized(),
      focused: window.isFocused(),
      bounds: window.getBounds(),
    })),

  /** The address for other DevTools clients; Playwright connects there. */
  async devtools() {
    const browser = await runningBrowser();
    if (!browser) throw new Error("No window is open");
    return browser.debuggingAddress();
  },

  /** The page of a window as a PNG picture, in Base64. */
  picture: (windowId?: number) => findWindow(windowId).webContents.picture(),

  quit: () => app.quit(),
};

function findWindow(id?: number) {
  const [first] = openWindows;
  const window = id === undefined ? first : [...openWindows].find((window) => window.id === id);
  if (!window) throw new Error(id === undefined ? "No window is open" : `No window ${id} is open`);
  return window;
}
