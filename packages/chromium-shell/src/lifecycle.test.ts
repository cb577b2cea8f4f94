import { execFileSync, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  it,
  onTestFinished,
  vi,
} from "vitest";
import { ownBusName } from "../../../tools/system/bus-name.ts";
import { startVirtualDisplay, type VirtualDisplay } from "../../../tools/system/display.ts";
import { lockKeychain, startKeyring } from "../../../tools/system/keyring-session.ts";
import { connectControl } from "./client.ts";
import { ended, executable, type Fixture, startFixture } from "./fixture/start.ts";
import { connectToDisplay } from "./x11/connection.ts";
import { openProperties } from "./x11/properties.ts";

/** A busy machine starts a browser in seconds. */
const PATIENCE_MS = 30_000;

let folder: string;
let display: VirtualDisplay;
const started: Fixture[] = [];

const start = async (env: NodeJS.ProcessEnv = {}, args: string[] = []) => {
  const fixture = await startFixture(folder, { ...display.env, ...env }, args);
  started.push(fixture);
  return fixture;
};
/** The processes that were started with the test's own folder, the browser's above all. */
const processes = () => {
  try {
    return execFileSync("pgrep", ["-f", `user-data-dir=${folder}`], { encoding: "utf8" })
      .trim()
      .split("\n");
  } catch {
    return [];
  }
};

beforeAll(async () => {
  // A screen of its own: nothing reaches the programs of a developer's desktop.
  display = await startVirtualDisplay();
});
afterAll(() => display.stop());

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "shell-"));
});
afterEach(async () => {
  for (const { process: child, control } of started.splice(0)) {
    if (child.exitCode === null && child.signalCode === null) await control.exit(0).catch(() => {});
    await ended(child);
  }
  rmSync(folder, { recursive: true, force: true });
});

describe("the life of an application", () => {
  it("quits in Electron's order, unless a listener keeps it running", async () => {
    const { process: child, control, inMain } = await start();
    await vi.waitFor(
      async () => expect((await control.windows())[0]?.url).toBeTruthy(),
      PATIENCE_MS,
    );
    await inMain(
      ({ app, BrowserWindow }, log) => {
        const { appendFileSync } = process.getBuiltinModule("node:fs");
        let refusals = 1;
        app.on("before-quit", (event) => {
          appendFileSync(log, "before-quit ");
          refusals -= 1;
          if (refusals >= 0) event.preventDefault();
        });
        BrowserWindow.getAllWindows()[0]?.on("close", () => appendFileSync(log, "close "));
        app.on("will-quit", () => appendFileSync(log, "will-quit "));
        app.on("quit", (_event, code) => appendFileSync(log, `quit ${code}`));
      },
      join(folder, "log"),
    );

    await control.quit();
    expect(await control.windows()).toHaveLength(1);
    expect(processes()).not.toEqual([]);
    // The system's request to end counts as a quit.
    child.kill("SIGTERM");
    expect(await ended(child)).toBe(0);
    expect(readFileSync(join(folder, "log"), "utf8")).toBe(
      "before-quit before-quit close will-quit quit 0",
    );
    expect(processes()).toEqual([]);
  });

  it("takes the browser along when it is killed, and can start again at once", async () => {
    // The computer had another name when a browser was killed before.
    mkdirSync(join(folder, "Chromium"));
    symlinkSync("attic-1", join(folder, "Chromium/SingletonLock"));
    for (const _ of ["first", "second"]) {
      const { process: child, control } = await start();
      await control.devtools();
      child.kill("SIGKILL");
      await ended(child);
    }
    await vi.waitFor(() => expect(processes()).toEqual([]), PATIENCE_MS);
  });

  it("opens a window although the last one is just going, and the browser with it", async () => {
    const { control, inMain } = await start();
    await control.devtools();
    await inMain(async ({ BrowserWindow }) => {
      BrowserWindow.getAllWindows()[0]?.destroy();
      await new BrowserWindow().loadURL("fixture://pages/companion.html");
    });
    expect(await control.windows()).toMatchObject([{ url: "fixture://pages/companion.html" }]);
  });

  it("ends with its screen", async () => {
    const screen = await startVirtualDisplay();
    const { process: child } = await start({ ...screen.env, FIXTURE_WINDOW: "none" });
    screen.stop();
    expect(await ended(child)).toBe(0);
  });

  it("knows the screen and the user's country before a window opens", async () => {
    const screen = await startVirtualDisplay("1366x768");
    onTestFinished(screen.stop);
    const env = { ...screen.env, FIXTURE_WINDOW: "none", LC_ALL: "", LC_TIME: "de_AT.UTF-8" };
    const { inMain } = await start(env);
    const known = await inMain(({ app, screen }) => [
      screen.getPrimaryDisplay().workAreaSize,
      app.getLocaleCountryCode(),
    ]);
    expect(known).toEqual([{ width: 1366, height: 768 }, "AT"]);
  });

  it("opens addresses on a desktop, and promises no icon in its bar", async () => {
    const screen = await startVirtualDisplay();
    onTestFinished(screen.stop);
    vi.stubEnv("XAUTHORITY", screen.env.XAUTHORITY);
    onTestFinished(() => void vi.unstubAllEnvs());
    const x = await connectToDisplay(screen.env.DISPLAY);
    const { atoms, writeNumbers } = await openProperties(x);
    // What a window manager leaves there.
    writeNumbers(x.root, atoms._NET_SUPPORTING_WM_CHECK, atoms.CARDINAL, [x.root]);
    for (const program of ["xdg-open", "xdg-mime"]) {
      const runsOn = '#!/bin/sh\nwhile [ -e "$0" ]; do sleep 0.1; done';
      writeFileSync(join(folder, program), runsOn, { mode: 0o755 });
    }
    const PATH = `${folder}:${process.env.PATH}`;
    const { inMain } = await start({ ...screen.env, FIXTURE_WINDOW: "none", PATH });
    // The browser that it starts stays open.
    await inMain(({ shell }) => shell.openExternal("https://example.test/"));
    await expect(inMain(({ Tray }) => void new Tray(""))).rejects.toThrow("no desktop bar");
  });

  it("ends although nobody unlocks the keychain", async () => {
    const keyring = await startKeyring();
    onTestFinished(keyring.stop);
    const env = {
      DBUS_SESSION_BUS_ADDRESS: keyring.address,
      FIXTURE_WINDOW: "none",
      XDG_CURRENT_DESKTOP: "GNOME",
    };
    const first = await start(env);
    expect(await first.inMain(({ safeStorage }) => safeStorage.isAsyncEncryptionAvailable())).toBe(
      true,
    );
    await first.control.exit(0).catch(() => {});
    await ended(first.process);

    // Whoever asks the user, and gets no answer.
    const closeQuestion = await ownBusName(keyring.address, "org.gnome.keyring.SystemPrompter");
    onTestFinished(closeQuestion);
    lockKeychain(keyring.address);
    const second = await start(env);
    await second.inMain(({ safeStorage }) => void safeStorage.isAsyncEncryptionAvailable());
    await sleep(1000);
    const began = performance.now();
    await second.control.exit(0).catch(() => {});
    await ended(second.process);
    expect(performance.now() - began).toBeLessThan(10_000);
  });

  it("takes the picture of a page that is still loading once it is there", async () => {
    const { control } = await start();
    await vi.waitFor(async () => expect(await control.windows()).toHaveLength(1), PATIENCE_MS);
    expect(await control.picture()).toMatch(/^iVBOR/);
  });

  it("hands a second start over to the first one", async () => {
    const { inMain } = await start({ FIXTURE_WINDOW: "none" });
    const heard = inMain(
      ({ app }) =>
        new Promise<string[]>((resolve) => {
          app.once("second-instance", (_event, argv) => resolve(argv));
        }),
    );
    const second = spawn(
      executable,
      [join(import.meta.dirname, "fixture"), "fixture://pages/?code=1"],
      {
        env: { ...process.env, FIXTURE_DATA: folder, ...display.env },
        stdio: "inherit",
      },
    );
    expect((await heard).at(-1)).toBe("fixture://pages/?code=1");
    expect(await ended(second)).toBe(0);
  });

  it("says why no window opens", async () => {
    const browser = join(folder, "browser");
    writeFileSync(browser, "#!/bin/sh\necho 'It needs a newer system.' >&2; exit 1", {
      mode: 0o755,
    });
    const endOf = async (env: NodeJS.ProcessEnv) => {
      const child = spawn(executable, [join(import.meta.dirname, "fixture")], {
        env: { ...process.env, ...display.env, FIXTURE_DATA: folder, ...env },
        stdio: ["ignore", "ignore", "pipe"],
      });
      return [await text(child.stderr), await ended(child)];
    };
    expect(await endOf({ CHROMIUM_SHELL_CHROMIUM: browser })).toEqual([
      "It needs a newer system.\nChromium ends as soon as it is started.\n",
      1,
    ]);
    expect(await endOf({ FIXTURE_DATA: browser })).toEqual([
      expect.stringMatching(/^Nothing can be kept in .*browser: EEXIST.*\n$/),
      1,
    ]);
  });

  it("starts anew only when the old process has gone", async () => {
    const first = await start({ FIXTURE_WINDOW: "none" });
    const pid = await first.inMain(({ app }) => {
      app.relaunch({ args: [...process.argv.slice(1), "--again"] });
      return process.pid;
    });
    await first.control.exit(4).catch(() => {});
    expect(await ended(first.process)).toBe(4);

    const next = await vi.waitFor(() => connectControl(join(folder, "control")), PATIENCE_MS);
    const { pid: nextPid, argv } = await next.mainProcess();
    expect(nextPid).not.toBe(pid);
    expect(argv.at(-1)).toBe("--again");
    await next.exit(0).catch(() => {});
    await vi.waitFor(() => expect(() => process.kill(nextPid, 0)).toThrow(), PATIENCE_MS);
  });

  it("runs as a packaged application, whose updater finds and downloads a release", async () => {
    const release = Buffer.from("the new version");
    const sha512 = createHash("sha512").update(release).digest("base64");
    const feed = createServer(({ url }, response) => {
      const path = new URL(url ?? "/", "http://feed").pathname;
      if (path === "/app.AppImage") return void response.end(release);
      response.end(
        `version: 2.0.0\nfiles:\n  - url: app.AppImage\n    sha512: ${sha512}\n    size: ${release.length}\n`,
      );
    });
    feed.listen(0, "127.0.0.1");
    await once(feed, "listening");
    const { port } = feed.address() as AddressInfo;
    const resources = join(folder, "resources");
    mkdirSync(resources);
    writeFileSync(
      join(resources, "app-update.yml"),
      `provider: generic\nurl: http://127.0.0.1:${port}/\nupdaterCacheDirName: fixture\n`,
    );

    const env = {
      CHROMIUM_SHELL_PACKAGED: resources,
      FIXTURE_WINDOW: "none",
      APPIMAGE: join(folder, "app"),
      XDG_CACHE_HOME: folder,
    };
    const { inMain } = await start(env, ["--port=1"]);
    const result = await inMain(async ({ app }) => {
      const { createRequire } = process.getBuiltinModule("node:module");
      const updater = createRequire(`${app.getAppPath()}/`)("electron-updater");
      const { autoUpdater } = updater as typeof import("electron-updater");
      autoUpdater.logger = null;
      const downloaded = new Promise<string>((resolve) => {
        autoUpdater.once("update-downloaded", ({ version }) => resolve(version));
      });
      await autoUpdater.checkForUpdates();
      return {
        args: process.argv.slice(1),
        packaged: app.isPackaged,
        resources: process.resourcesPath,
        version: await downloaded,
      };
    });
    feed.close();
    expect(result).toEqual({ args: ["--port=1"], packaged: true, resources, version: "2.0.0" });
  });
});
