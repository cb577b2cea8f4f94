/*
 * Tries the way of an update from the check of the feed to the install, with fakes for the
 * updater, the dialogs and the process list. Fake timers are on in each test, so hours of polling
 * pass at once, but a timer fires only when the test moves the clock. Answers queued for one call
 * are used up in call order, so the order in which the code asks decides which poll gets which
 * answer.
 */
import { EventEmitter } from "node:events";
import type { AutoUpdater } from "electron";
import type { AppUpdater, UpdateDownloadedEvent } from "electron-updater";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { checkForUpdateNow, setupAutoUpdater } from "./auto-updater.ts";
import { updateInstalling } from "./installer-guard.ts";
import { createReadyUpdate, type Installer } from "./ready-update.ts";
import { testUpdateHook } from "./test-update-hook.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The async form also lets promises run, so minutes(0) does that without moving the clock.
 */
const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);

describe("a downloaded update", () => {
  // The defaults describe a user who is away, with 600 idle seconds just on the threshold, and ask
  // answers 1, the button that restarts.
  function setUp() {
    const deps = {
      idleSeconds: vi.fn(() => 600),
      isBusy: vi.fn(() => false),
      turnsRunning: vi.fn(async () => false),
      losses: vi.fn(() => ""),
      ask: vi.fn(async () => 1),
      allowQuit: () => () => {},
      isHqElsewhere: async () => false,
      onReady: () => {},
    };
    const install = vi.fn();
    const update = createReadyUpdate(deps);
    update.markUpdateReady(install, "2.0.0");
    return { ...deps, install, update };
  }

  test("is installed silently, once, when the user is away and nothing is at work", async () => {
    const { idleSeconds, isBusy, turnsRunning, install } = setUp();
    // Each of the first three minutes fails at one condition, in the order the code asks: busy,
    // then 599 seconds against 600, then a running turn.
    isBusy.mockReturnValueOnce(true);
    await minutes(1);
    idleSeconds.mockReturnValueOnce(599);
    await minutes(1);
    turnsRunning.mockResolvedValueOnce(true);
    await minutes(1);
    // The user comes back while the HQ is asked.
    idleSeconds.mockReturnValueOnce(600).mockReturnValueOnce(0);
    // The first look sees 600 and the one after the HQ's answer sees 0, so this poll ends without
    // an install.
    await minutes(1);
    expect(install).not.toHaveBeenCalled();
    // The first of these minutes installs; the other four would show a timer that had not been
    // stopped.
    await minutes(5);
    expect(install.mock.calls).toEqual([[{ silent: true }]]);
  });

  test("gives way to a newer one, even while the HQ is being asked", async () => {
    const { turnsRunning, install, update } = setUp();
    const slow = Promise.withResolvers<boolean>();
    turnsRunning.mockReturnValueOnce(slow.promise);
    // The first poll hangs on the slow answer, and those of minutes two and three must not ask
    // again.
    await minutes(3);
    expect(turnsRunning).toHaveBeenCalledOnce();

    const installNewer = vi.fn();
    // Marking the newer one stops the old wait, so the old poll finds itself stopped when it
    // resumes. The new wait has its own timer and needs a full minute.
    update.markUpdateReady(installNewer, "3.0.0");
    slow.resolve(false);
    await minutes(0);
    expect(installNewer).not.toHaveBeenCalled();
    await minutes(1);
    expect(installNewer).toHaveBeenCalledOnce();
    expect(install).not.toHaveBeenCalled();
  });

  test("asks once for two clicks, and installs in sight", async () => {
    const { ask, install, update } = setUp();
    // Both calls start before either can end, so the second has to share the first one's question.
    await Promise.all([update.confirmRestartForUpdate(), update.confirmRestartForUpdate()]);
    expect(ask).toHaveBeenCalledOnce();
    expect(install.mock.calls).toEqual([[{ silent: false }]]);
  });

  test("isn't installed before the user has heard what is lost with this run", async () => {
    const { losses, ask, install, update } = setUp();
    losses.mockReturnValueOnce("Your words are lost.");
    ask.mockResolvedValueOnce(0);
    expect(await update.confirmRestartForUpdate()).toBe(false);
    // Losses move the default button from 1 to 0, which is Cancel.
    const question = { detail: expect.stringContaining("Your words are lost."), defaultId: 0 };
    expect(ask).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(question));
    expect(install).not.toHaveBeenCalled();
  });
});

test("the checks go on after a failure, and only a finished download is announced", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const found = (downloadPromise: Promise<unknown>) => ({
    isUpdateAvailable: true,
    updateInfo: { version: "2.0.0" },
    downloadPromise,
  });
  // Checks fall at 0, 6, 12 and 18 hours: the first fails, the second finds an update whose
  // download breaks, the later ones succeed.
  const checkForUpdates = vi
    .fn()
    .mockRejectedValueOnce(new Error("offline"))
    .mockImplementationOnce(async () => found(Promise.reject(new Error("cut off"))))
    .mockImplementation(async () => found(Promise.resolve()));
  const updater = Object.assign(new EventEmitter(), { checkForUpdates }) as unknown as AppUpdater;
  const notify = vi.fn();
  setupAutoUpdater(updater, { appName: "orvanta", notify, onDownloaded: () => {} });

  await minutes(6 * 60);
  // The broken download adds no entry: check turns it into false and leaves the report to the
  // updater's error event, which this fake doesn't raise.
  expect(logged.mock.calls).toEqual([["Auto-update check failed:", "offline"]]);
  expect(notify).not.toHaveBeenCalled();
  // The second of these checks finds the same update once more.
  await minutes(2 * 6 * 60);
  expect(notify).toHaveBeenCalledExactlyOnceWith(
    "A new update is ready to install",
    expect.stringContaining("orvanta version 2.0.0 has been downloaded"),
  );
});

test("a feed that says nothing is given up, so that the next check can find an update", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const feed = Promise.withResolvers<never>();
  const updater = {
    checkForUpdates: () => feed.promise,
    netSession: { closeAllConnections: async () => feed.reject(new Error("aborted")) },
  };
  const answer = checkForUpdateNow(updater as unknown as AppUpdater);
  // Half a minute is the 30,000 ms after which check closes the connections, and here that rejects
  // the pending request.
  await minutes(0.5);
  expect(await answer).toEqual({ state: "failed" });
});

const downloaded = { version: "2.0.0", files: [] as unknown } as UpdateDownloadedEvent;

test("a package of a Linux system isn't installed while nobody is there to type a password", () => {
  const { platform } = process;
  onTestFinished(() => void Object.defineProperty(process, "platform", { value: platform }));
  onTestFinished(() => void vi.unstubAllEnvs());
  Object.defineProperty(process, "platform", { value: "linux" });
  const updater = Object.assign(new EventEmitter(), {
    checkForUpdates: async () => null,
    quitAndInstall: vi.fn(),
  });
  let install: Installer = () => {};
  setupAutoUpdater(updater as unknown as AppUpdater, {
    appName: "orvanta",
    notify() {},
    onDownloaded: (installer) => {
      install = installer;
    },
  });

  // APPIMAGE is read when the download is offered, and the installer keeps the answer. So the stub
  // comes before the event, and the second case needs an event of its own.
  vi.stubEnv("APPIMAGE", undefined);
  updater.emit("update-downloaded", downloaded);
  expect(() => install({ silent: true })).toThrow(/password/);
  install({ silent: false });
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();

  vi.stubEnv("APPIMAGE", "/home/ada/orvanta.AppImage");
  updater.emit("update-downloaded", downloaded);
  install({ silent: true });
  expect(updater.quitAndInstall).toHaveBeenCalledTimes(2);
});

test("macOS must have taken the download over before a restart is offered to install it", () => {
  const checkForUpdates = async () => null;
  const updater = Object.assign(new EventEmitter(), { checkForUpdates }) as unknown as AppUpdater;
  const systemUpdater = new EventEmitter() as AutoUpdater;
  const onDownloaded = vi.fn();
  setupAutoUpdater(updater, { appName: "orvanta", notify() {}, onDownloaded, systemUpdater });

  updater.emit("update-downloaded", downloaded);
  expect(onDownloaded).not.toHaveBeenCalled();
  // This event brings no version; "2.0.0" was kept from the updater's own event.
  systemUpdater.emit("update-downloaded");
  expect(onDownloaded).toHaveBeenCalledExactlyOnceWith(expect.any(Function), "2.0.0");
});

describe("a start on macOS", () => {
  // The leading space tries the trim, and the trailing argument is needed because the match wants
  // a space after the path.
  const installer = (bundle: string) =>
    `launchd\n /Applications/${bundle}.app/Contents/Frameworks/Squirrel.framework/Resources/ShipIt x`;

  test.each([
    ["our installer stays", [installer("orvanta"), installer("orvanta")], true],
    ["it ends within the grace", [installer("orvanta"), "launchd"], false],
    ["it is another application's", [installer("other"), installer("other")], false],
    ["the processes can't be listed", [], false],
  ])("when %s", async (_case, listings, isInstalling) => {
    // Copied, because shift would empty the table's row. Once nothing is left, list rejects, which
    // counts as no installer.
    const looks = [...listings];
    const list = async () => looks.shift() ?? Promise.reject(new Error("timed out"));
    const executable = "/Applications/orvanta.app/Contents/MacOS/orvanta";
    expect(await updateInstalling(executable, list, async () => {})).toBe(isInstalling);
  });
});

// Spaces around the version are cut, two numbers alone don't match the pattern, and a production
// build ignores a valid version.
test.each([
  [" 1.2.3-rc.1 ", "qa", "1.2.3-rc.1"],
  ["1.2", "qa", undefined],
  ["1.2.3", "production", undefined],
] as const)("the played download %j in a %s build", (value, channel, version) => {
  expect(testUpdateHook({ ORVANTA_TEST_UPDATE_DOWNLOADED: value }, channel)).toBe(version);
});
