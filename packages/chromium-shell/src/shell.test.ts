import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { startVirtualDisplay, type VirtualDisplay } from "../../../tools/system/display.ts";
import { ended, type Fixture, startFixture } from "./fixture/start.ts";

interface PageApi {
  args: string[];
  nested: { answer(): number };
  invoke(channel: string, ...args: unknown[]): Promise<never>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, callback: (...args: never[]) => void): () => void;
  refuse(): Promise<never>;
  passOn<Value>(value: Value): Value;
}
declare const api: PageApi;

const folder = mkdtempSync(join(tmpdir(), "shell-"));
let display: VirtualDisplay | undefined;
let fixture: Fixture;
let browser: Browser;
let page: Page;

const eventually = <Value>(check: () => Value | Promise<Value>) =>
  vi.waitFor(check, { timeout: 10_000, interval: 50 });

beforeAll(async () => {
  if (!process.env.DISPLAY) display = await startVirtualDisplay();
  fixture = await startFixture(folder, {
    CHROMIUM_SHELL_HANG_MS: "500",
    ...(display && { DISPLAY: display.name }),
  });
  await connect();
}, 60_000);

afterAll(async () => {
  await fixture.control.exit(0).catch(() => {});
  await ended(fixture.process);
  display?.stop();
  rmSync(folder, { recursive: true, force: true });
}, 30_000);

/** Playwright gives up a page whose process was lost, so it connects anew after that. */
async function connect() {
  browser = await chromium.connectOverCDP(await fixture.control.devtools());
  page = await eventually(() => {
    const [found] = browser.contexts().flatMap((context) => context.pages());
    if (!found?.url().includes("pages.fixture")) throw new Error("The page is not there yet");
    return found;
  });
}

describe("the bridge between page and main process", () => {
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
      };
    });
    expect(failures).toEqual({
      thrown: [true, "Error invoking remote method 'fail': QuotaError: no more", false],
      unknown: "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
      uncloneable: "An object could not be cloned.",
      record: { refused: true },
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
      const other = await fetch("/nothing.html");
      return [isSecureContext, localStorage.getItem("kept"), other.status];
    });
    expect(answers).toEqual([true, "yes", 404]);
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

  it("recovers from a lost page process and from one that hangs", { timeout: 20_000 }, async () => {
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
    await eventually(() => page.evaluate(() => api.invoke("echo", 1)));

    page
      .evaluate(() => {
        for (;;);
      })
      .catch(() => {});
    await eventually(async () =>
      expect(await events()).toEqual(["crashed", "unresponsive", "crashed"]),
    );
    await connect();
    await eventually(() => page.evaluate(() => api.invoke("echo", 1)));
  });
});
