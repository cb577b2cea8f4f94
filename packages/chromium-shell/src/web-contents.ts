import { EventEmitter, once } from "node:events";
import type {
  WebContents as ElectronWebContents,
  HandlerDetails,
  IpcMainInvokeEvent,
  WebPreferences,
} from "electron";
import { app } from "./app.ts";
import { cancellable } from "./cancellable.ts";
import type { Session } from "./chromium/connection.ts";
import { isPlaceholder, type PageTarget } from "./chromium/pages.ts";
import { watchForHangs } from "./hang-watch.ts";
import { answerInvoke, ipcMain } from "./ipc-main.ts";
import { menuRoles } from "./menu.ts";
import type { FromPage, ToPage } from "./page/messages.ts";
import { createWire } from "./page/wire.ts";
import { openPageMessages, type Send } from "./page-messages.ts";
import { followNavigation, type Navigation, type NavigationEvent } from "./page-navigation.ts";
import { interceptRequests } from "./page-requests.ts";
import { fromChromiumUrl, toChromiumUrl } from "./private-schemes.ts";
import { session } from "./session.ts";

type WindowOpenHandler = Parameters<ElectronWebContents["setWindowOpenHandler"]>[0];

type Members = Pick<
  ElectronWebContents,
  | "executeJavaScript"
  | "forcefullyCrashRenderer"
  | "getType"
  | "getURL"
  | "id"
  | "isCrashed"
  | "isLoading"
  | "loadURL"
  | "reload"
  | "send"
  | "setWindowOpenHandler"
>;

/** Where Chromium's word for the end of a page process isn't Electron's. */
const CRASH_REASONS: Record<string, string> = { normal: "clean-exit", abnormal: "abnormal-exit" };
const wire = createWire();
let lastId = 0;

/** One page of Chromium, as the application knows it. */
export class WebContents extends EventEmitter implements Members {
  readonly id = ++lastId;
  readonly session = session.defaultSession;
  /** The `senderFrame` of a call is compared with it. */
  readonly mainFrame = {};

  readonly #attached: Promise<PageTarget>;
  readonly #closeWindow: () => void;
  readonly #fullscreenable: boolean;
  #send: Send | undefined;
  /** None as long as only the placeholder is shown with which every window opens. */
  #url = "";
  #loading = false;
  #crashed = false;
  #windowOpenHandler: WindowOpenHandler | undefined;

  constructor(
    target: Promise<PageTarget>,
    preferences: WebPreferences,
    window: { close: () => void; fullscreenable: boolean },
  ) {
    super();
    this.#closeWindow = window.close;
    this.#fullscreenable = window.fullscreenable;
    this.#attached = target.then((target) => this.#attach(target, preferences));
    this.#attached.catch((error) => console.error("The window could not be opened:", error));
  }

  getType = () => "window" as const;
  getURL = () => this.#url;
  isCrashed = () => this.#crashed;
  isLoading = () => this.#loading;

  send(channel: string, ...args: unknown[]) {
    this.#send?.({ type: "event", channel, args: wire.encode(args) });
  }

  async loadURL(url: string) {
    const { session } = await this.#attached;
    const { promise: loaded, resolve } = Promise.withResolvers<void>();
    this.once("did-finish-load", resolve);
    const { errorText } = await session.send("Page.navigate", { url: toChromiumUrl(url) });
    if (errorText) {
      this.off("did-finish-load", resolve);
      const code = errorText.replace("net::", "");
      throw Object.assign(new Error(`${code} (-2) loading '${url}'`), { code, errno: -2, url });
    }
    await loaded;
  }

  reload() {
    this.#command((page) => page.send("Page.reload"));
  }

  forcefullyCrashRenderer() {
    this.#command((page) => page.send("Page.crash"));
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const { session } = await this.#attached;
    const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
      expression: code,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  /** The page as it looks now, as a PNG in Base64. */
  async picture() {
    const { session } = await this.#attached;
    // The browser forgets a picture that it was asked for before a document replaced another.
    while (!this.#url || this.#loading) await once(this, "did-stop-loading");
    return (await session.send("Page.captureScreenshot")).data;
  }

  copyText(text: string) {
    this.#command(async (page) => {
      // The browser lets only a focused page copy, and the window may be hidden.
      await page.send("Emulation.setFocusEmulationEnabled", { enabled: true });
      const expression = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
      await page.send("Runtime.evaluate", { expression, userGesture: true, awaitPromise: true });
      await page.send("Emulation.setFocusEmulationEnabled", { enabled: false });
    });
  }

  /** The layer opens no window for a page; the handler hears of each request. */
  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#windowOpenHandler = handler;
  }

  /** Runs a command that the application doesn't wait for; a page that has gone needs none. */
  #command(run: (page: Session) => Promise<unknown>) {
    this.#attached.then(({ session }) => run(session)).catch(() => {});
  }

  async #attach(target: PageTarget, preferences: WebPreferences) {
    const { targetId, session: page } = target;
    const navigation = followNavigation(target, (...event) => this.#emitNavigation(...event));

    page.on("Page.frameStartedLoading", ({ frameId }) => {
      if (frameId === targetId) this.#loading = true;
    });
    page.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== targetId) return;
      this.#loading = false;
      this.emit("did-stop-loading");
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId || isPlaceholder(frame.url)) return;
      if (frame.unreachableUrl) {
        this.emit("did-fail-load", {}, -2, "ERR_FAILED", frame.unreachableUrl, true);
        return;
      }
      this.#url = fromChromiumUrl(frame.url + (frame.urlFragment ?? ""));
      this.emit("did-navigate", {}, this.#url, 200, "OK");
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== targetId) return;
      this.#url = fromChromiumUrl(url);
      this.emit("did-navigate-in-page", {}, this.#url, true);
    });
    page.on("Page.loadEventFired", () => this.#url && this.emit("did-finish-load"));
    // The browser closes the window of a page that nobody has touched without asking.
    this.on("did-finish-load", () => this.executeJavaScript("", true).catch(() => {}));
    // The placeholder is no page to go back to.
    this.once("did-finish-load", () =>
      this.#command((page) => page.send("Page.resetNavigationHistory")),
    );
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      // The browser asks before it leaves a document and before it closes the window alike.
      const accept = navigation.leavesDocument();
      this.#command(async (page) => {
        await page.send("Page.handleJavaScriptDialog", { accept });
        // The end of its question brings the window to the front, also one minimised meanwhile.
        if (!accept) this.#closeWindow();
      });
    });
    page.on("Inspector.targetReloadedAfterCrash", () => {
      this.#crashed = false;
    });
    target.onCrash(({ status, errorCode }) => {
      this.#crashed = true;
      const details = { reason: CRASH_REASONS[status] ?? status, exitCode: errorCode };
      this.emit("render-process-gone", {}, details);
      app.emit("render-process-gone", {}, this, details);
    });

    const ready = Promise.all([
      page.send("Page.enable"),
      openPageMessages(page, preferences, (message, answer) => this.#receive(message, answer)),
      interceptRequests(target, navigation.allow),
    ]);
    [, this.#send] = await ready;
    watchForHangs(target, {
      isBusy: () => this.#loading || this.#crashed,
      onHang: () => this.emit("unresponsive"),
      onAnswer: () => this.emit("responsive"),
    });
    return target;
  }

  /** Answers whether nobody refused it. */
  #emitNavigation(name: NavigationEvent, navigation: Navigation) {
    const event = cancellable(navigation);
    this.emit(name, event, navigation.url);
    return !event.defaultPrevented;
  }

  #receive(message: FromPage, answer: Send) {
    const event = { sender: this, senderFrame: this.mainFrame };
    switch (message.type) {
      case "open":
        this.#windowOpenHandler?.({ url: fromChromiumUrl(message.url) } as HandlerDetails);
        return;
      case "leave":
        this.#emitNavigation("will-navigate", {
          url: message.url,
          isMainFrame: true,
          isSameDocument: false,
        });
        return;
      case "menuKey":
        if (!menuRoles().has(message.role)) return;
        if (message.role === "quit") app.quit();
        else if (this.#fullscreenable) this.#attached.then(toggleFullScreen).catch(() => {});
        return;
      case "send":
        ipcMain.emit(message.channel, event, ...(wire.decode(message.args) as unknown[]));
        return;
      case "invoke":
        answerInvocation(message, event as unknown as IpcMainInvokeEvent).then(answer);
        return;
    }
  }
}

async function toggleFullScreen({ getBounds, setBounds }: PageTarget) {
  const { windowState } = await getBounds();
  await setBounds({ windowState: windowState === "fullscreen" ? "normal" : "fullscreen" });
}

async function answerInvocation(
  { id, channel, args }: Extract<FromPage, { type: "invoke" }>,
  event: IpcMainInvokeEvent,
): Promise<ToPage> {
  try {
    const value = await answerInvoke(channel, event, wire.decode(args) as unknown[]);
    return { type: "answer", id, value: wire.encode(value) };
  } catch (error) {
    console.error(`Error occurred in handler for '${channel}':`, error);
    return { type: "failure", id, message: `Error invoking remote method '${channel}': ${error}` };
  }
}
