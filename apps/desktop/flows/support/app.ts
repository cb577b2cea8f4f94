import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, dirname, join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type Control, connectControl } from "@orvanta/chromium-shell/client";
import { chromium, type Page } from "playwright-core";
import { onTestFinished, vi } from "vitest";
import { ownBusName } from "../../../../tools/system/bus-name.ts";
import { startKeyring } from "../../../../tools/system/keyring-session.ts";
import { hasInEnvironment, runningProcesses } from "../../../../tools/system/processes.ts";
import type { DesktopSettings } from "../../src/shared/settings.ts";
import { endHqs } from "./hq-processes.ts";
import { whenDone } from "./ownership.ts";
import { bridgeOf, type PageBridge } from "./page-bridge.ts";
import { keepPace, notePresses, readPresses } from "./presses.ts";

const repository = join(import.meta.dirname, "../../../..");
const shell = join(repository, "packages/chromium-shell/bin/electron");

/** The settings of a user who has been through the set-up: the application starts an HQ. */
export const AFTER_SETUP: DesktopSettings = { setupCompletedAt: "2026-01-01T00:00:00Z" };

export interface AppOptions {
  /** The home of an earlier start, to start it once more. Without it the application is new. */
  readonly home?: AppHome;
  /** Its settings file. */
  readonly settings?: DesktopSettings;
  readonly env?: Readonly<Record<string, string>>;
  readonly args?: readonly string[];
  /** As users get it: private scheme, policy and launch guards. */
  readonly packaged?: boolean;
  /** The folder of another entry script than the shipped one. */
  readonly entry?: string;
  /** Where the package looks for updates. */
  readonly updateFeed?: string;
}

export interface AppHome {
  /** The user's home folder, which belongs to this test alone. */
  readonly folder: string;
  /** Settings, caches and, in "orvanta", one folder for each HQ. */
  readonly data: string;
  readonly keychainService: string;
  /** Its session bus, with a keychain that no other test can bring down. */
  readonly sessionBus: string;
  /** As on a desktop that shows no tray icons. */
  removeStatusArea(): void;
}

export interface RunningApp {
  /** The page of the main window. */
  readonly page: Page;
  /** `await app.api.setupStatus()`: any bridge method, called from the page. */
  readonly api: PageBridge;
  /** Does what a hand would do at the desktop: tray, menus, boxes, notifications, sleep. */
  readonly control: Control;
  readonly home: AppHome;
  readonly controlSocket: string;
  /** What it wrote to its console so far. */
  output(): string;
  /** The exit code, once it has ended. */
  readonly exited: Promise<number | null>;
  /** Ends it at once, as a power cut would; its HQ lives on. */
  end(): Promise<void>;
}

/** Starts the built application, and ends it and its HQ with the test. */
export async function startApp(options: AppOptions = {}): Promise<RunningApp> {
  return openPage(await startAppProcess(options));
}

/** The application after it has started itself anew. */
export async function startedAnew(before: RunningApp): Promise<RunningApp> {
  await before.exited;
  const app = await openPage(before);
  const end = async () => {
    await app.control.exit(0).catch(() => undefined);
    await answersNoMore(app.control);
  };
  whenDone(end);
  return {
    ...app,
    end,
    get exited() {
      return answersNoMore(app.control);
    },
  };
}

/** An application that has started itself anew is no child of the test, which can't wait for its exit. */
async function answersNoMore({ windows }: Control): Promise<null> {
  const isThere = () =>
    windows().then(
      () => true,
      () => false,
    );
  while (await isThere()) await sleep(50);
  return null;
}

async function openPage(started: AppProcess): Promise<RunningApp> {
  const fail = (what: string) => (cause: unknown) => {
    throw new Error(`The application ${what}.\n${started.output()}`, { cause });
  };
  const control = await connectToRunning(started.controlSocket).catch(fail("did not start"));
  whenDone(() => control.disconnect());
  const { pathname } = await mainPageAddress(control).catch(fail("opened no page"));
  const browser = await chromium.connectOverCDP(await control.devtools());
  // The browser lists its pages in no particular order.
  const pages = browser.contexts()[0]?.pages() ?? [];
  const page = pages.find((page) => URL.parse(page.url())?.pathname === pathname);
  if (!page) throw new Error(`The application has no page.\n${started.output()}`);
  await notePresses(page);
  keepPace(page);
  const app = { ...started, control, page, api: bridgeOf(page) };
  describeIfTestFails(app);
  return app;
}

/** One that is just ending still takes a connection, and answers nothing. */
async function connectToRunning(controlSocket: string): Promise<Control> {
  const control = await connectControl(controlSocket);
  const isRunning = await control.mainProcess().then(
    () => true,
    () => false,
  );
  return isRunning ? control : connectToRunning(controlSocket);
}

/** Once its page has loaded. The main window is the first to open, and has no address at first. */
const mainPageAddress = (control: Control): Promise<URL> =>
  vi.waitUntil(
    async () => {
      const [window] = await control.windows();
      return window?.url && !window.loading && new URL(window.url);
    },
    { timeout: 60_000, interval: 25 },
  );

/** Prints what a failed test leaves behind, since a rare failure may not come again. */
export function describeIfTestFails(app: RunningApp): void {
  onTestFinished(async ({ task }) => {
    // Vitest shows no console of a test that passes at its next try.
    if (task.result?.state !== "fail") return;
    const errors = task.result.errors?.map(({ stack }) => stack).join("\n");
    process.stderr.write(`\n${errors}\n\n${await describe(app)}\n`);
  });
}

async function describe({ page, output }: RunningApp): Promise<string> {
  const shown = await page.locator("body").ariaSnapshot({ timeout: 2000 }).catch(String);
  const presses = await readPresses(page).catch(String);
  const said = (await page.consoleMessages().catch(() => [])).map((message) => message.text());
  const thrown = await page.pageErrors().catch(() => []);
  const pageConsole = [...said, ...thrown].slice(-20).join("\n");
  return [
    `The page at ${page.url()}:\n${shown.slice(0, 2000)}\n…\n${shown.slice(2000).slice(-2000)}`,
    `What it heard of the pointer and the focus:\n${presses}`,
    `Its console:\n${pageConsole}`,
    `The main process:\n${output().slice(-3000)}`,
  ].join("\n\n");
}

export type AppProcess = Pick<RunningApp, "home" | "output" | "exited" | "end" | "controlSocket">;

/** For a start that may end before it opens a window. */
export async function startAppProcess(options: AppOptions = {}): Promise<AppProcess> {
  const home = options.home ?? (await newHome());
  if (options.settings) await writeSettings(home, options.settings);
  const controlSocket = join(home.folder, `control-${randomUUID().slice(0, 8)}`);
  const app = spawn(shell, [options.entry ?? repository, ...(options.args ?? [])], {
    cwd: home.folder,
    // A group of its own, so that its browser ends with it.
    detached: true,
    stdio: ["ignore", "pipe", "pipe"],
    env: {
      ...process.env,
      // The HQ runs on the "node" that it finds there.
      PATH: `${dirname(process.execPath)}${delimiter}${process.env.PATH}`,
      HOME: home.folder,
      KM_DATA_DIR: home.data,
      KM_KEYCHAIN_SERVICE: home.keychainService,
      DBUS_SESSION_BUS_ADDRESS: home.sessionBus,
      CHROMIUM_SHELL_CONTROL: controlSocket,
      ...(options.packaged
        ? { CHROMIUM_SHELL_PACKAGED: await packagedResources(home, options) }
        : {}),
      ...options.env,
    },
  });
  const exited = once(app, "exit").then(([code]) => code as number | null);
  const end = async () => {
    endGroup(app, home);
    await exited;
  };
  whenDone(end);

  let output = "";
  for (const stream of [app.stdout, app.stderr]) {
    stream.on("data", (text: Buffer) => {
      output += text;
    });
  }
  return { home, controlSocket, exited, end, output: () => output };
}

/** The home of a user who has been through the set-up, with the folder of an HQ that never ran. */
export async function homeWithHq(): Promise<{ home: AppHome; hqFolder: string }> {
  const home = await newHome();
  const activeHqId = randomUUID();
  const hqFolder = join(home.data, "orvanta", activeHqId);
  await mkdir(hqFolder, { recursive: true });
  await writeFile(join(hqFolder, "hq.json"), "{}");
  await writeSettings(home, { ...AFTER_SETUP, activeHqId });
  return { home, hqFolder };
}

const writeSettings = (home: AppHome, settings: DesktopSettings) =>
  writeFile(join(home.data, "settings.json"), JSON.stringify(settings));

/** For a test that prepares something in it before the first start. */
export async function newHome(): Promise<AppHome> {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-flow-"));
  const data = join(folder, "data");
  whenDone(async () => {
    await endHqs(folder);
    // The browser of an application that started itself anew may still write.
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  await mkdir(data);
  const keyring = await startKeyring();
  whenDone(keyring.stop);
  const keychainService = `orvanta-flow-${randomUUID()}`;
  const removeStatusArea = await ownBusName(keyring.address, "org.kde.StatusNotifierWatcher");
  whenDone(removeStatusArea);
  return { folder, data, keychainService, sessionBus: keyring.address, removeStatusArea };
}

/** What a package ships beside the application: the HQ, its runtime and the tray's icons. */
async function packagedResources({ folder }: AppHome, { updateFeed }: AppOptions): Promise<string> {
  const resources = await mkdtemp(join(folder, "resources-"));
  const shipped = {
    "apps/hq": "apps/hq",
    "runtime/bin/node": process.execPath,
    tray: "apps/desktop/build/tray",
  };
  for (const [name, source] of Object.entries(shipped)) {
    const path = join(resources, name);
    await mkdir(dirname(path), { recursive: true });
    await symlink(resolve(repository, source), path);
  }
  if (updateFeed) {
    const feed = { provider: "generic", url: updateFeed, updaterCacheDirName: "orvanta-updater" };
    await writeFile(join(resources, "app-update.yml"), JSON.stringify(feed));
  }
  return resources;
}

/** Once the application has ended by itself, its group's id may be someone else's. */
function endGroup({ pid = 0 }: ChildProcess, { folder }: AppHome): void {
  const members = runningProcesses().filter(({ group }) => group === pid);
  if (members.some((member) => hasInEnvironment(member, folder))) process.kill(-pid, "SIGKILL");
}
