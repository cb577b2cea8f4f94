import { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, Rectangle } from "electron";
import { app, windowClosed } from "./app.ts";
import { openPage, runningBrowser } from "./browser-process.ts";
import { cancellable } from "./cancellable.ts";
import type { PageTarget } from "./chromium/browser.ts";
import { openWindows } from "./open-windows.ts";
import { WebContents } from "./web-contents.ts";

let lastId = 0;

export class BrowserWindow extends EventEmitter {
  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly #target: Promise<PageTarget>;
  #bounds: Rectangle;
  #title: string;
  #visible: boolean;
  #minimized = false;
  #focused = false;
  #destroyed = false;
  #alwaysOnTop: boolean;

  static getAllWindows = () => [...openWindows];
  static getFocusedWindow = () => [...openWindows].find((window) => window.isFocused()) ?? null;
  static fromWebContents = (contents: unknown) =>
    [...openWindows].find((window) => window.webContents === contents) ?? null;
  static fromId = (id: number) => [...openWindows].find((window) => window.id === id) ?? null;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x, y, width = 800, height = 600, title = app.name } = options;
    this.#bounds = { x: x ?? 0, y: y ?? 0, width, height };
    this.#title = title;
    this.#visible = options.show ?? true;
    this.#alwaysOnTop = options.alwaysOnTop ?? false;
    const background = options.backgroundColor ?? "#fff";
    this.#target = openPage({ title, background, bounds: { x, y, width, height } });
    this.webContents = new WebContents(this.#target, options.webPreferences ?? {}, () =>
      this.#mayClose(),
    );
    this.webContents.once("did-finish-load", () => this.emit("ready-to-show"));
    this.#target.then(({ closed }) => closed).then(() => this.#closed());
    openWindows.add(this);
    app.emit("browser-window-created", {}, this);
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile = (path: string) => this.webContents.loadFile(path);

  getTitle = () => this.#title;
  getBounds = () => ({ ...this.#bounds });
  isVisible = () => this.#visible && !this.#destroyed;
  isMinimized = () => this.#minimized;
  isFocused = () => this.#focused && this.isVisible();
  isDestroyed = () => this.#destroyed;
  isAlwaysOnTop = () => this.#alwaysOnTop;

  show() {
    this.#visible = true;
    this.emit("show");
    this.focus();
  }

  hide() {
    this.#visible = false;
    this.emit("hide");
  }

  focus() {
    this.#focused = true;
    this.emit("focus");
  }

  minimize() {
    this.#minimized = true;
    this.emit("minimize");
  }

  restore() {
    this.#minimized = false;
    this.emit("restore");
  }

  close() {
    if (!this.#destroyed && this.#mayClose()) this.destroy();
  }

  destroy() {
    this.#closed();
    this.#target
      .then(async ({ targetId }) =>
        (await runningBrowser())?.connection.send("Target.closeTarget", { targetId }),
      )
      .catch(() => {});
  }

  #mayClose() {
    const event = cancellable({});
    this.emit("close", event);
    return !event.defaultPrevented;
  }

  #closed() {
    if (this.#destroyed) return;
    this.#destroyed = true;
    openWindows.delete(this);
    this.webContents.markDestroyed();
    this.emit("closed");
    windowClosed();
  }
}
