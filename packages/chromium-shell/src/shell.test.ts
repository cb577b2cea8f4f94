import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";
import { PNG } from "pngjs";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { startVirtualDisplay, type VirtualDisplay } from "../../../tools/system/display.ts";
import { ended, type Fixture, startFixture } from "./fixture/start.ts";
import { openDesktop } from "./x11/desktop.ts";

interface PageApi {
  args: string[];
  nested: { answer(): number };
  invoke(channel: string, ...args: unknown[]): Promise<never>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, callback: (...args: never[]) => void): () => void;
  refuse(): Promise<never>;
  giveUncloneable(): Promise<never>;
  passOn<Value>(value: Value): Value;
}
declare const api: PageApi;

const SCREEN_WIDTH = 1440;
const folder = mkdtempSync(join(tmpdir(), "shell-jürgen-"));
let display: VirtualDisplay;
let fixture: Fixture;
let browser: Browser;
let page: Page;

const eventually = <Value>(check: () => Value | Promise<Value>) =>
  vi.waitFor(check, { timeout: 25_000, interval: 50 });

beforeAll(async () => {
  // A screen of its own: nothing reaches the programs of a developer's desktop.
  display = await startVirtualDisplay(`${SCREEN_WIDTH}x900`);
  fixture = await startFixture(folder, {
    CHROMIUM_SHELL_HANG_MS: "1500",
    LC_ALL: "C",
    ...display.env,
  });
});

afterAll(async () => {
  await fixture.control.exit(0).catch(() => {});
  await ended(fixture.process);
  display.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** Playwright gives up a page whose process was lost, so it connects anew after that. */
const connect = () =>
  eventually(async () => {
    browser = await chromium.connectOverCDP(await fixture.control.devtools());
    const [found] = browser.contexts().flatMap((context) => context.pages());
    if (!found) throw new Error("The page is not there yet");
    await found.waitForFunction("'api' in window", undefined, { timeout: 1000 });
    page = found;
  });

// Playwright keeps every page awake, so the windows come before it connects.
describe("windows", () => {
  const mainWindow = async () => (await fixture.control.windows())[0];
  const evaluate = (code: string) =>
    fixture.inMain(
      ({ BrowserWindow }, code) =>
        BrowserWindow.getAllWindows()[0]?.webContents.executeJavaScript(code),
      code,
    );
  const visibility = () => evaluate("document.visibilityState");

  beforeAll(() => eventually(async () => expect(await evaluate("typeof api")).toBe("object")));

  it("hides, minimises and shows its page with the window", async () => {
    for (const [away, back] of [
      ["hide", "show"],
      ["minimize", "restore"],
    ] as const) {
      await fixture.inMain(
        ({ BrowserWindow }, step) => BrowserWindow.getAllWindows()[0]?.[step](),
        away,
      );
      await eventually(async () => expect(await visibility()).toBe("hidden"));
      await expect(fixture.control.picture()).rejects.toThrow("The window is hidden");
      await fixture.inMain(
        ({ BrowserWindow }, step) => BrowserWindow.getAllWindows()[0]?.[step](),
        back,
      );
      await eventually(async () => expect(await visibility()).toBe("visible"));
      await eventually(async () => {
        expect(await mainWindow()).toMatchObject({
          visible: true,
          minimized: false,
          focused: true,
        });
      });
    }
  });

  it("belong to the application's desktop entry, not to the browser's", async () => {
    vi.stubEnv("XAUTHORITY", display.env.XAUTHORITY);
    const { findWindow } = await openDesktop(display.env.DISPLAY);
    await findWindow("\0Shell fixture\0", sleep(1000));
  });

  it("keeps its title and its least size", async () => {
    await fixture.inMain(({ BrowserWindow }) => {
      const [window] = BrowserWindow.getAllWindows();
      window?.on("page-title-updated", (event) => event.preventDefault());
      window?.setBounds({ x: 40, y: 30, width: 200, height: 500 });
    });
    await evaluate('document.title = "Another"');
    await eventually(async () => {
      expect(await mainWindow()).toMatchObject({
        title: "Shell fixture",
        bounds: { x: 40, y: 30, width: 400, height: 500 },
      });
    });
  });

  it("stays open when the application refuses to close it, however it is asked", async () => {
    await fixture.inMain(({ BrowserWindow }) => {
      const [window] = BrowserWindow.getAllWindows();
      const closes: string[] = [];
      Object.assign(globalThis, { closes });
      window?.on("close", (event) => {
        closes.push("asked");
        event.preventDefault();
      });
    });
    const closes = () =>
      fixture.inMain(() => (globalThis as unknown as { closes: string[] }).closes);
    await fixture.control.closeWindow();
    expect(await closes()).toEqual(["asked"]);
    // A reload leaves the document too, but closes nothing.
    await evaluate("left = true; location.reload()");
    const isNewAndTouched = "!('left' in window) && navigator.userActivation.hasBeenActive";
    await eventually(async () => expect(await evaluate(isNewAndTouched)).toBe(true));
    expect(await closes()).toEqual(["asked"]);
    // As at the desktop, the browser asks first, but only for a page that was touched and stays.
    await evaluate("window.close()");
    await eventually(async () => expect(await closes()).toEqual(["asked", "asked"]));
    expect(await mainWindow()).toBeDefined();
  });

  it("opens a small second window, cut to what its page draws", async () => {
    const seen = await fixture.inMain(async ({ app, BrowserWindow, screen }) => {
      const { workArea } = screen.getPrimaryDisplay();
      const window = new BrowserWindow({
        width: 120,
        height: 120,
        x: workArea.width - 120,
        y: workArea.height - 120,
        frame: false,
        transparent: true,
        alwaysOnTop: true,
        webPreferences: {
          preload: `${app.getAppPath()}/preload.cjs`,
          additionalArguments: ["--fixture=companion"],
        },
      });
      await window.loadURL("fixture://pages/companion.html");
      return {
        args: await window.webContents.executeJavaScript("api.args"),
        found: BrowserWindow.fromWebContents(window.webContents) === window,
        size: window.getBounds().width,
      };
    });
    expect(seen).toEqual({ args: ["--fixture=companion"], found: true, size: 120 });
    await eventually(async () => {
      const { data } = PNG.sync.read(Buffer.from(await fixture.control.screenPicture(), "base64"));
      const colours = [-30, -60].map((fromEnd) => {
        const at = data.length + fromEnd * (SCREEN_WIDTH + 1) * 4;
        return data.subarray(at, at + 3).toString("hex");
      });
      expect(colours).toEqual(["000000", "ff8800"]);
    });
    await fixture.control.closeWindow((await fixture.control.windows())[1]?.id);
    expect(await fixture.control.windows()).toHaveLength(1);
  });
});

describe("the bridge between page and main process", () => {
  beforeAll(connect);

  it("carries what a structured clone carries, both ways", async () => {
    const kept = await page.evaluate(async () => {
      const sent = [
        undefined,
        null,
        -0,
        Number.NaN,
        { a: undefined, $clone: "x" },
        [1, [2]],
      ] as const;
      const special = [
        new Date(5),
        new Map([["k", new Set([1n])]]),
        new Uint8Array([0, 255]),
        /a/gi,
      ];
      const [a, b, c, d, e, f, date, map, bytes, pattern]: [
        undefined,
        null,
        number,
        number,
        { $clone: string },
        number[][],
        Date,
        Map<string, Set<bigint>>,
        Uint8Array,
        RegExp,
      ] = await api.invoke("echo", ...sent, ...special);
      return {
        plain: [
          a === undefined,
          b === null,
          Object.is(c, -0),
          Number.isNaN(d),
          "a" in e,
          e.$clone,
          f,
        ],
        special: [date.getTime(), map.get("k")?.has(1n), [...bytes], pattern.flags],
      };
    });
    expect(kept).toEqual({
      plain: [true, true, true, true, true, "x", [1, [2]]],
      special: [5, true, [0, 255], "gi"],
    });
  });

  it("carries a long text whole, wherever it is cut", async () => {
    const isWhole = await page.evaluate(async () => {
      const half = "🎉".repeat(100_000);
      const text = `${half}-${half}`;
      const [back]: [string] = await api.invoke("echo", text);
      return back === text;
    });
    expect(isWhole).toBe(true);
  });

  it("words failures as Electron does", async () => {
    const failures = await page.evaluate(async () => {
      const fail = (call: () => Promise<unknown>) =>
        call().then(
          () => "no failure",
          (error) => error,
        );
      const thrown = await fail(() => api.invoke("fail"));
      return {
        thrown: [thrown instanceof Error, thrown.message, "left" in thrown],
        unknown: (await fail(() => api.invoke("nobody"))).message,
        uncloneable: (await fail(() => api.invoke("echo", () => {}))).message,
        record: await fail(() => api.refuse()),
        unreadable: (await fail(() => api.giveUncloneable())).message,
      };
    });
    expect(failures).toEqual({
      thrown: [true, "Error invoking remote method 'fail': QuotaError: no more", false],
      unknown: "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
      uncloneable: "An object could not be cloned.",
      record: { refused: true },
      unreadable: "An object could not be cloned.",
    });
  });

  it("delivers pushed messages in order to every listener until it unsubscribes", async () => {
    const counts = await page.evaluate(async () => {
      const first: number[] = [];
      const second: number[] = [];
      const stopFirst = api.on("pushed", (index: number) => {
        first.push(index);
        if (index === 9) stopFirst();
      });
      await new Promise<void>((resolve) => {
        const stop = api.on("pushed", (index: number) => {
          second.push(index);
          if (index !== 999) return;
          stop();
          resolve();
        });
        api.send("push me", 1000);
      });
      return [first.length, second.length, second.every((value, index) => value === index)];
    });
    expect(counts).toEqual([10, 1000, true]);
  });

  it("keeps the preload script's world and its objects out of the page's reach", async () => {
    const seen = await page.evaluate(() => {
      const names = ["require", "process", "preloadSecret", "receiveFromMain", "ipcRenderer"];
      const { nested } = api;
      Reflect.set(api, "nested", null);
      const value = { plain: 1 };
      return {
        leaked: names.filter((name) => name in window),
        args: api.args,
        unchanged: api.nested === nested && nested.answer() === 42,
        copied: api.passOn(value) !== value,
      };
    });
    expect(seen).toEqual({ leaked: [], args: ["--fixture=main"], unchanged: true, copied: true });
  });
});

describe("the application's own scheme", () => {
  it("is a secure origin with storage, and only the application's answers", async () => {
    const answers = await page.evaluate(async () => {
      localStorage.setItem("kept", "yes");
      const opening = indexedDB.open("kept");
      const opened = await new Promise((resolve) => {
        opening.onsuccess = opening.onerror = ({ type }) => resolve(type);
      });
      const other = await fetch("/nothing.html");
      return [isSecureContext, localStorage.getItem("kept"), opened, other.status];
    });
    expect(answers).toEqual([true, "yes", "success", 404]);
  });

  it("stands in the stack traces of its scripts", async () => {
    const stack = await page.evaluate(`import("/stack.js").then(({ stack }) => stack)`);
    expect(stack).toContain("at fixture://pages/stack.js:1:");
  });

  it("offers the headers of each document to the application", async () => {
    await fixture.inMain(({ session }) => {
      session.defaultSession.webRequest.onHeadersReceived((details, callback) => {
        const policy = `script-src 'none'; report-to ${details.resourceType}`;
        const own = details.url.startsWith("fixture://pages/");
        callback(
          own
            ? {
                responseHeaders: {
                  ...details.responseHeaders,
                  "Content-Security-Policy": [policy],
                },
              }
            : {},
        );
      });
    });
    const response = await page.reload();
    expect(response?.headers()).toMatchObject({
      "content-type": "text/html",
      "content-security-policy": "script-src 'none'; report-to mainFrame",
    });
    await fixture.inMain(({ session }) =>
      session.defaultSession.webRequest.onHeadersReceived(null),
    );
    await page.reload();
  });
});

describe("leaving the page", () => {
  it("finds nothing before the application's first page", async () => {
    const { entries } = await (await page.context().newCDPSession(page)).send(
      "Page.getNavigationHistory",
    );
    expect(entries.map(({ url }) => url)).toEqual([page.url()]);
  });

  it("asks the application first, and opens no window of its own", async () => {
    await fixture.inMain(({ BrowserWindow, shell }) => {
      const contents = BrowserWindow.getAllWindows()[0]?.webContents;
      contents?.setWindowOpenHandler(({ url }) => {
        shell.openExternal(`${url}?window`);
        return { action: "deny" };
      });
      contents?.on("will-navigate", (event, url) => {
        event.preventDefault();
        shell.openExternal(url);
      });
    });
    const before = page.url();
    await page.evaluate(() => window.open("https://example.test/open"));
    await page.click("#new");
    await page.click("#here", { modifiers: ["Control"] });
    await page.click("#here");
    await page.evaluate(() => {
      location.href = "mailto:someone@example.test";
    });
    await eventually(async () => {
      const opened = (await fixture.control.opened()).map(({ target }) => target);
      expect(opened).toEqual([
        "https://example.test/open?window",
        "https://example.test/new?window",
        "https://example.test/here?window",
        "https://example.test/here",
        "mailto:someone@example.test",
      ]);
    });
    expect(page.url()).toBe(before);
    expect(browser.contexts()[0]?.pages()).toHaveLength(1);
  });

  it("brings up no menu and no dialog of a browser", async () => {
    const prevented = await page.evaluate(() => {
      const options = { bubbles: true, cancelable: true };
      const events = [
        new MouseEvent("contextmenu", options),
        new KeyboardEvent("keydown", { ...options, key: "p", ctrlKey: true }),
        new KeyboardEvent("keydown", { ...options, key: "c", ctrlKey: true }),
        new KeyboardEvent("keydown", { ...options, key: "p" }),
        // Without an item of the menu that has the role.
        new KeyboardEvent("keydown", { ...options, key: "R", ctrlKey: true, shiftKey: true }),
        new KeyboardEvent("keydown", { ...options, key: "F11" }),
      ];
      return events.map((event) => !document.body.dispatchEvent(event));
    });
    expect(prevented).toEqual([true, true, false, false, true, true]);
  });

  it("fills the screen by key for the menu's item alone", async () => {
    const devtools = await page.context().newCDPSession(page);
    const state = async () =>
      (await devtools.send("Browser.getWindowForTarget")).bounds.windowState;
    await page.keyboard.press("F11");
    // The main process has heard of the key by then.
    await page.evaluate(() => api.invoke("echo"));
    expect(await state()).toBe("normal");

    await fixture.inMain(({ Menu }) =>
      Menu.setApplicationMenu(Menu.buildFromTemplate([{ role: "togglefullscreen" }])),
    );
    await page.keyboard.press("F11");
    await eventually(async () => expect(await state()).toBe("fullscreen"));
    await page.keyboard.press("F11");
    await eventually(async () => expect(await state()).toBe("normal"));
  });

  it("recovers from a lost page process and from one that hangs", async () => {
    await fixture.inMain(({ BrowserWindow }) => {
      const [window] = BrowserWindow.getAllWindows();
      const events: string[] = [];
      Object.assign(globalThis, { events });
      window?.webContents.on("render-process-gone", (_event, { reason }) => {
        events.push(reason);
        window.webContents.reload();
      });
      window?.on("unresponsive", () => {
        events.push("unresponsive");
        window.webContents.forcefullyCrashRenderer();
      });
    });
    const events = () =>
      fixture.inMain(() => (globalThis as unknown as { events: string[] }).events);
    await fixture.control.killPage();
    await eventually(async () => expect(await events()).toEqual(["crashed"]));
    await connect();

    page
      .evaluate(() => {
        for (;;);
      })
      .catch(() => {});
    await eventually(async () =>
      expect(await events()).toEqual(["crashed", "unresponsive", "crashed"]),
    );
    await connect();
  });
});

describe("what a desktop shows", () => {
  it("waits for the answer to a box, and cancels it on a signal", async () => {
    const ask = () =>
      fixture.inMain(async ({ dialog }) => {
        const { response } = await dialog.showMessageBox({
          message: "Quit?",
          buttons: ["Cancel", "Quit"],
          cancelId: 0,
        });
        return response;
      });
    const hasKeyboard = (expected: boolean) =>
      eventually(async () =>
        expect(await fixture.control.windows()).toMatchObject([{ focused: expected }]),
      );
    await fixture.inMain(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]?.focus());
    await hasKeyboard(true);
    const answer = ask();
    await hasKeyboard(false);
    await eventually(async () => {
      expect(await fixture.control.boxes()).toMatchObject([
        { message: "Quit?", buttons: ["Cancel", "Quit"] },
      ]);
    });
    await fixture.control.answerBox("Quit");
    expect(await answer).toBe(1);
    await hasKeyboard(true);

    const aborted = await fixture.inMain(async ({ dialog }) => {
      const signal = AbortSignal.timeout(50);
      return (
        await dialog.showMessageBox({
          message: "Wait?",
          buttons: ["Go", "Wait"],
          cancelId: 1,
          signal,
        })
      ).response;
    });
    expect(aborted).toBe(1);
    expect(await fixture.control.boxes()).toEqual([]);
  });

  it("gives the chosen folder, and nothing for a folder that isn't there", async () => {
    const choose = () =>
      fixture.inMain(async ({ dialog }) => {
        const { filePaths } = await dialog.showOpenDialog({ properties: ["openDirectory"] });
        return filePaths;
      });
    const chosen = choose();
    await eventually(() => fixture.control.chooseFolder(join(folder, "nowhere")));
    await eventually(() => fixture.control.chooseFolder(folder));
    expect(await chosen).toEqual([folder]);
  });

  it("shows the tray with its icon and menu, and clicks them", async () => {
    await fixture.inMain(({ clipboard, Menu, nativeImage, Notification, Tray }) => {
      const icon = nativeImage.createFromBitmap(Buffer.from([255, 0, 0, 255]), {
        width: 1,
        height: 1,
      });
      const tray = new Tray(icon);
      tray.setToolTip("HQ");
      const menu = Menu.buildFromTemplate([
        { label: "State", enabled: false },
        { type: "separator" },
        { label: "Copy", click: () => clipboard.writeText("copied") },
      ]);
      tray.setContextMenu(menu);
      tray.on("click", () => new Notification({ title: "Hello", body: "there" }).show());
    });
    const tray = await fixture.control.tray();
    expect(tray?.menu.map(({ label, enabled }) => [label, enabled])).toEqual([
      ["State", false],
      ["", true],
      ["Copy", true],
    ]);
    const { data } = PNG.sync.read(Buffer.from(tray?.icon ?? "", "base64"));
    expect([...data]).toEqual([0, 0, 255, 255]);

    await fixture.control.clickTrayItem("Copy");
    expect(await fixture.control.clipboard()).toBe("copied");
    await expect(fixture.control.clickTrayItem("State")).rejects.toThrow("disabled");
    await fixture.control.clickTray();
    expect(await fixture.control.notifications()).toEqual([{ title: "Hello", body: "there" }]);
  });
});

describe("packages that run on Electron", () => {
  it("lets the account SDK keep tokens and finish a sign-in in the system's browser", async () => {
    const token = await page.evaluate(async () => {
      await api.invoke("clerk:token-cache:save", "key", "secret");
      return api.invoke("clerk:token-cache:get", "key");
    });
    expect(token).toBe("secret");

    const signIn = page.evaluate(() =>
      api.invoke("clerk:oauth-transport:open", "https://accounts.test/"),
    );
    await eventually(async () => {
      expect((await fixture.control.opened()).at(-1)?.target).toBe("https://accounts.test/");
    });
    await fixture.control.followLink("fixture://pages/?nonce=1");
    expect(await signIn).toEqual({ callbackUrl: "fixture://pages/?nonce=1" });
  });
});
