import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ElectronWindow,
  Rectangle,
} from "electron";
import { app, windowClosed } from "./app.ts";
import { openPage } from "./browser-process.ts";
import { cancellable } from "./cancellable.ts";
import type { Bounds, PageTarget } from "./chromium/pages.ts";
import { openWindows } from "./open-windows.ts";
import { updateDisplays } from "./screen.ts";
import { WebContents } from "./web-contents.ts";
import type { WindowChange } from "./x11/desktop-window.ts";

const CHROMIUM_HEARS_MS = 100;
let lastId = 0;

type Members = Pick<
  ElectronWindow,
  | "close"
  | "destroy"
  | "focus"
  | "getBounds"
  | "getTitle"
  | "hide"
  | "id"
  | "isDestroyed"
  | "isFocused"
  | "isMinimized"
  | "isVisible"
  | "loadFile"
  | "loadURL"
  | "minimize"
  | "restore"
  | "setAlwaysOnTop"
  | "setBounds"
  | "setPosition"
  | "setVisibleOnAllWorkspaces"
  | "show"
  | "showInactive"
>;

export class BrowserWindow extends EventEmitter implements Members {
  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly #page: Promise<PageTarget>;
  #minimum: { width: number; height: number };
  #bounds: Rectangle;
  #title: string;
  #visible: boolean;
  #minimized = false;
  #focused = false;
  #alwaysOnTop: boolean;

  static getAllWindows = () => [...openWindows];
  static fromWebContents = (contents: unknown) =>
    [...openWindows].find((window) => window.webContents === contents) ?? null;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x, y, width = 800, height = 600, title = app.name } = options;
    const background = options.backgroundColor ?? (options.transparent ? "transparent" : "#fff");
    this.#bounds = { x: x ?? 0, y: y ?? 0, width, height };
    this.#minimum = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    this.#title = title;
    this.#visible = options.show ?? true;
    this.#alwaysOnTop = options.alwaysOnTop ?? false;
    this.#page = openPage({
      title,
      background,
      bounds: { x, y, width, height },
      show: this.#visible,
    });
    this.webContents = new WebContents(this.#page, options.webPreferences ?? {}, {
      close: () => this.close(),
      fullscreenable: options.fullscreenable ?? true,
    });
    this.webContents.once("did-finish-load", () => this.emit("ready-to-show"));
    this.webContents.on("unresponsive", () => this.emit("unresponsive"));
    this.webContents.on("responsive", () => this.emit("responsive"));
    openWindows.add(this);
    this.#command((page) => this.#prepare(page, options));
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile = (path: string) => this.loadURL(pathToFileURL(path).href);

  isVisible = () => this.#visible;
  isMinimized = () => this.#minimized;
  isFocused = () => this.#focused;
  isDestroyed = () => !openWindows.has(this);
  getTitle = () => this.#title;
  getBounds = () => ({ ...this.#bounds });

  show() {
    this.#show(false);
    this.focus();
  }

  showInactive() {
    this.#show(true);
  }

  hide() {
    if (!this.#visible) return;
    this.#command(({ window }) => window.hide(true));
    this.#visible = false;
  }

  focus() {
    this.#command(async ({ window, session }) => {
      window.focus();
      await session.send("Page.bringToFront");
      for (const other of openWindows) if (other.#alwaysOnTop) other.setAlwaysOnTop(true);
    });
  }

  minimize() {
    this.#command(({ window, setBounds }) =>
      window.minimize(() => setBounds({ windowState: "minimized" })),
    );
    this.#setMinimized(true);
  }

  restore() {
    if (!this.#minimized) return;
    this.#command(({ window }) => window.show());
    this.#setMinimized(false);
    this.focus();
  }

  setAlwaysOnTop(above: boolean) {
    this.#alwaysOnTop = above;
    this.#command(({ window }) => window.keepAbove(above));
  }

  setVisibleOnAllWorkspaces(visible: boolean) {
    if (visible) this.#command(({ window }) => window.showOnEveryWorkspace());
  }

  setPosition = (x: number, y: number) => this.setBounds({ x, y });

  setBounds(change: Partial<Rectangle>) {
    const old = this.#bounds;
    this.#bounds = { ...old, ...change };
    const { x: left, y: top, width, height } = this.#bounds;
    this.#command((page) => page.setBounds({ left, top, width, height }));
    if (left !== old.x || top !== old.y) this.emit("move");
  }

  /** Asks first: a listener of "close" may keep the window open. */
  close() {
    if (!this.isDestroyed() && this.#mayClose()) this.destroy();
  }

  destroy() {
    this.#command((page) => page.close());
    this.#markClosed();
  }

  #show(inactive: boolean) {
    if (this.#visible && !this.#minimized) return;
    this.#command(({ window }) => window.show({ inactive }));
    if (this.#alwaysOnTop) this.setAlwaysOnTop(true);
    this.#visible = true;
  }

  async #prepare(page: PageTarget, options: BrowserWindowConstructorOptions) {
    const { window } = page;
    page.closed.then(() => this.#markClosed());
    this.#bounds = toRectangle(await page.getBounds());
    // Chromium fits it into the display. How much room that has at 200 % isn't known before.
    this.#minimum = {
      width: Math.min(this.#minimum.width, this.#bounds.width),
      height: Math.min(this.#minimum.height, this.#bounds.height),
    };
    window.onChange((change) => this.#follow(page, change));
    page.onTitle((title) => this.#updateTitle(title));
    if (options.frame === false) window.removeFrame();
    if (options.skipTaskbar) window.hideFromTaskbar();
    if (this.#alwaysOnTop) window.keepAbove(true);
    const { screenInfos } = await page.session.send("Emulation.getScreenInfos");
    updateDisplays(screenInfos);
    if (options.transparent) {
      const { cutToContent } = await import("./window-shape.ts");
      await cutToContent(page);
    }
  }

  /** The window can be moved, minimised and closed at the desktop too. */
  async #follow(page: PageTarget, change: WindowChange) {
    switch (change) {
      case "focus":
      case "blur":
        return this.#setFocused(change === "focus");
      case "minimize":
      case "restore":
        // A hidden window is neither.
        if (this.#visible) this.#setMinimized(change === "minimize");
        return;
      case "bounds": {
        // Chromium hears of it on a connection of its own, and may still be busy with what came before.
        await sleep(CHROMIUM_HEARS_MS);
        const bounds = await page.getBounds().catch(() => undefined);
        if (bounds && !this.isDestroyed()) this.#updateBounds(toRectangle(bounds));
      }
    }
  }

  #updateBounds(bounds: Rectangle) {
    const { x, y, width, height } = bounds;
    const old = this.#bounds;
    this.#bounds = bounds;
    // Electron has no "moved" on Linux.
    if (x !== old.x || y !== old.y) this.emit("move");
    const { width: minWidth, height: minHeight } = this.#minimum;
    if (width < minWidth || height < minHeight) {
      this.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
  }

  #setMinimized(minimized: boolean) {
    if (this.#minimized === minimized) return;
    this.#minimized = minimized;
    if (!minimized) this.emit("restore");
  }

  #setFocused(focused: boolean) {
    if (this.#focused === focused) return;
    this.#focused = focused;
    if (focused) app.emit("browser-window-focus", {}, this);
  }

  #updateTitle(title: string) {
    const event = cancellable({});
    this.emit("page-title-updated", event, title, true);
    if (event.defaultPrevented) this.#command(({ window }) => window.keepTitle(this.#title));
    else this.#title = title;
  }

  #mayClose() {
    const event = cancellable({});
    this.emit("close", event);
    return !event.defaultPrevented;
  }

  #markClosed() {
    if (!openWindows.delete(this)) return;
    this.#visible = false;
    this.#focused = false;
    this.webContents.emit("destroyed");
    this.emit("closed");
    windowClosed();
  }

  /** Runs what nobody waits for; a window that has gone needs none of it. */
  #command(run: (page: PageTarget) => unknown) {
    if (!this.isDestroyed()) this.#page.then(run).catch(() => {});
  }
}

const toRectangle = ({ left = 0, top = 0, width = 0, height = 0 }: Bounds): Rectangle => ({
  x: left,
  y: top,
  width,
  height,
});
