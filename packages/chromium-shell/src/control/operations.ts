import { once } from "node:events";
import { app } from "../app.ts";
import { openBoxes } from "../boxes.ts";
import { runningBrowser } from "../browser-process.ts";
import { clipboard } from "../clipboard.ts";
import { findDesktop } from "../desktop.ts";
import { openChannels } from "../ipc-main.ts";
import { Menu, type MenuItem } from "../menu.ts";
import { encodePng } from "../native-image.ts";
import { notifications } from "../notification.ts";
import { openWindows } from "../open-windows.ts";
import { powerMonitor, powerState } from "../power-monitor.ts";
import { opened } from "../shell.ts";
import { trays } from "../tray.ts";

export interface MenuEntry {
  label: string;
  type: string;
  enabled: boolean;
  checked: boolean;
  accelerator?: string;
  items?: MenuEntry[];
}

export type Operations = typeof operations;

/**
 * What a hand would do at the desktop, and what an eye would see there. Arguments and results cross
 * the control socket as JSON.
 */
export const operations = {
  windows: () =>
    Array.from(openWindows, (window) => ({
      id: window.id,
      title: window.getTitle(),
      url: window.webContents.getURL(),
      loading: window.webContents.isLoading(),
      visible: window.isVisible(),
      minimized: window.isMinimized(),
      focused: window.isFocused(),
      bounds: window.getBounds(),
    })),
  closeWindow: (id?: number) => findWindow(id).close(),
  minimizeWindow: (id?: number) => findWindow(id).minimize(),
  restoreWindow: (id?: number) => findWindow(id).restore(),
  moveWindow: (x: number, y: number, id?: number) => findWindow(id).setPosition(x, y),
  killPage: (id?: number) => findWindow(id).webContents.forcefullyCrashRenderer(),

  /** A window's page as a PNG picture, in Base64. */
  picture(id?: number) {
    const window = findWindow(id);
    if (!window.isVisible() || window.isMinimized()) throw new Error("The window is hidden");
    return window.webContents.picture();
  },
  /** The whole screen with every window and box, as a PNG picture in Base64. */
  async screenPicture() {
    const { width, height, bitmap } = await (await findDesktop()).picture();
    for (let alpha = 3; alpha < bitmap.length; alpha += 4) bitmap[alpha] = 255;
    return encodePng({ width, height }, bitmap).toString("base64");
  },
  /** The value of an expression in a window's page, as soon as it has one. */
  async evaluate(expression: string, id?: number) {
    const { webContents } = findWindow(id);
    if (!webContents.getURL()) await once(webContents, "did-navigate");
    return webContents.executeJavaScript(expression);
  },
  /** The address for other DevTools clients; Playwright connects there. */
  async devtools() {
    const browser = await runningBrowser();
    if (!browser) throw new Error("No window is open");
    return browser.devtools();
  },

  /** The message boxes and folder questions that wait for an answer, oldest first. */
  boxes: () =>
    Array.from(openBoxes, ({ title, message, detail, buttons, field }) => ({
      title,
      message,
      detail,
      buttons,
      asksForFolder: field !== undefined,
    })),
  /** Presses a button of the oldest box. */
  answerBox(label: string) {
    const box = oldestBox();
    const button = box.buttons.indexOf(label);
    if (button < 0) throw new Error(`The box "${box.message}" has no button "${label}"`);
    box.answer({ button, text: "" });
  },
  /** Answers the oldest box, which asks for a folder. */
  chooseFolder(path: string) {
    const { answer, defaultButton, field } = oldestBox();
    if (field === undefined) throw new Error("The open box asks for no folder");
    answer({ button: defaultButton, text: path });
  },

  menu: () => describeMenu(Menu.getApplicationMenu()),
  clickMenuItem: (...path: string[]) => findItem(Menu.getApplicationMenu(), path).click(),
  tray() {
    const [tray] = trays;
    if (!tray) return null;
    const { image, toolTip, menu } = tray;
    return { toolTip, icon: image.toPNG().toString("base64"), menu: describeMenu(menu) };
  },
  clickTray: () => findTray().emit("click", {}, { x: 0, y: 0, width: 0, height: 0 }),
  clickTrayItem: (...path: string[]) => findItem(findTray().menu, path).click(),

  notifications: () => notifications.map(({ title, body }) => ({ title, body })),
  clickNotification: (title: string) => {
    const notification = notifications.findLast((notification) => notification.title === title);
    if (!notification) throw new Error(`No notification "${title}" was shown`);
    notification.emit("click", {});
  },
  clipboard: () => clipboard.readText(),
  /** The addresses, files and folders that the application has opened outside of itself. */
  opened: () => opened,

  /** Follows a link of the application's own scheme, as another program would. */
  followLink: (url: string) =>
    app.emit("second-instance", {}, [process.argv[0], url], process.cwd(), undefined),
  /** Raises an event of the computer: "suspend", "resume", "lock-screen", "unlock-screen", "shutdown". */
  power: (event: string) => powerMonitor.emit(event),
  setIdleTime(seconds: number) {
    powerState.idleSeconds = seconds;
  },
  channels: openChannels,
  mainProcess: () => ({ pid: process.pid, argv: process.argv }),
  quit: () => app.quit(),
  exit: (code?: number) => app.exit(code),
};

function findWindow(id?: number) {
  const [first] = openWindows;
  const window = id === undefined ? first : [...openWindows].find((window) => window.id === id);
  if (!window) throw new Error(id === undefined ? "No window is open" : `No window ${id} is open`);
  return window;
}

function oldestBox() {
  const [box] = openBoxes;
  if (!box) throw new Error("No box is open");
  return box;
}

function findTray() {
  const [tray] = trays;
  if (!tray) throw new Error("There is no tray icon");
  return tray;
}

function describeMenu(menu: Menu | null): MenuEntry[] {
  menu?.emit("menu-will-show", {});
  return (menu?.items ?? [])
    .filter(({ visible }) => visible)
    .map(({ label, type, enabled, checked, accelerator, submenu }) => ({
      label,
      type,
      enabled,
      checked,
      ...(accelerator && { accelerator }),
      ...(submenu && { items: describeMenu(submenu) }),
    }));
}

function findItem(menu: Menu | null | undefined, [label, ...rest]: string[]): MenuItem {
  const item = menu?.items.find((item) => item.label === label && item.visible);
  if (!item) throw new Error(`The menu has no item "${label}"`);
  if (rest.length > 0) return findItem(item.submenu, rest);
  if (!item.enabled) throw new Error(`The menu item "${label}" is disabled`);
  return item;
}
