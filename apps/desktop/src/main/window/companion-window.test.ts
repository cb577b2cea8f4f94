/*
 * Runs the companion and its channels against fake windows, built by one set-up. A test speaks as
 * a page by calling a channel's handler with a sender id: 0 is the main page, and a fake window's
 * own id is the companion's page. The outcome is read from the windows opened, the commands sent
 * to the main window, the menu's checkbox and the stored settings. Some of the work runs in
 * promises, so wish and shown wait one turn of the event loop.
 */
import { EventEmitter } from "node:events";
import { setImmediate as settled } from "node:timers/promises";
import type { BrowserWindow, BrowserWindowConstructorOptions, Display, Point } from "electron";
import { afterEach, expect, test, vi } from "vitest";
import { bridge } from "../../shared/bridge-contract.ts";
import { type ChannelCall, createChannelRegistry } from "../ipc/channel-registry.ts";
import { registerCompanionChannels } from "../ipc/companion-channels.ts";
import { clampToVisible } from "./companion-position.ts";
import { createCompanion } from "./companion-window.ts";

/**
 * The odd width puts the middle at (1001 - 120) / 2 = 440.5, so the rounding to 441 is tried too.
 */
const DISPLAY = { x: 0, y: 0, width: 1001, height: 800 };
const MAIN_PAGE = { id: 0 };

class FakeWindow extends EventEmitter {
  /**
   * Counted up before use, so the first window gets 1 and 0 stays free for the main page.
   */
  static last = 0;
  readonly webContents = Object.assign(new EventEmitter(), {
    id: ++FakeWindow.last,
    send: vi.fn(),
    isCrashed: () => false,
    reload: vi.fn(),
  });
  bounds: BrowserWindowConstructorOptions = {};
  gone = false;
  visible = true;
  isDestroyed = () => this.gone;
  isVisible = () => this.visible;
  isMinimized = () => false;
  getBounds = () => this.bounds;
  loadURL = async () => {};
  setAlwaysOnTop() {}
  setVisibleOnAllWorkspaces() {}
  destroy() {
    // Set before the event, so that a listener already finds the window destroyed; moveTo sets the
    // place first for the same reason.
    this.gone = true;
    this.emit("closed");
  }
  moveTo(place: Point) {
    this.bounds = place;
    this.emit("move");
  }
}

function setUp() {
  const windows: FakeWindow[] = [];
  const main = new FakeWindow();
  const state = { quitting: false, menuChecked: false };
  const display = { bounds: DISPLAY, workArea: DISPLAY } as Display;
  const companion = createCompanion({
    newWindow(options) {
      // The options serve as bounds, so a test can read where the window was opened.
      const window = Object.assign(new FakeWindow(), { bounds: options });
      windows.push(window);
      return window as unknown as BrowserWindow;
    },
    pages: { main: "", companion: "", isOwn: () => true },
    testLabel: null,
    screen: { getPrimaryDisplay: () => display, getAllDisplays: () => [display] },
    mainWindow: {
      live: () => main as unknown as BrowserWindow,
      reveal: async () => void Object.assign(main, { visible: true }),
    },
    isQuitting: () => state.quitting,
    setMenuChecked: (menuChecked) => Object.assign(state, { menuChecked }),
    showDockIcon() {},
  });
  const handlers = new Map<string, (call: ChannelCall, ...args: unknown[]) => unknown>();
  const register = handlers.set.bind(handlers);
  const channels = createChannelRegistry({
    raw: { handle: register, on: register },
    isCompanionSender: companion.isCompanionSender,
    isMainWindowSender: ({ id }) => id === MAIN_PAGE.id,
  });
  const settings = { get: async () => ({}), set: vi.fn(async () => {}) };
  registerCompanionChannels(channels, companion, settings);
  const call = (sender: { id: number }, { channel }: { channel: string }, ...args: unknown[]) =>
    handlers.get(channel)?.({ sender }, ...args);
  const wish = (...wishes: boolean[]) => {
    for (const visible of wishes) call(MAIN_PAGE, bridge.companionSetVisible, visible);
    return settled();
  };
  const shown = async () => {
    await wish(true);
    return windows.at(-1) as FakeWindow;
  };
  return { companion, windows, main, state, settings, call, wish, shown };
}

afterEach(() => vi.useRealTimers());

test.each([
  [[true, false], 0],
  [[true, true], 1],
  [[true, false, true], 1],
])("the wishes %j in one breath open %i windows", async (wishes, count) => {
  const { wish, windows, state } = setUp();
  await wish(...wishes);
  expect([windows.length, state.menuChecked]).toEqual([count, count > 0]);
});

test("a wish from the tray waits for the main window, and the menu's checkbox for the page", async () => {
  const { companion, wish, windows, main, state } = setUp();
  main.visible = false;
  await wish(true);
  expect(windows).toEqual([]);

  // Plays the click, by which Electron ticks the checkbox itself; the tick has to be taken back
  // until the window is there.
  state.menuChecked = true;
  await companion.toggleCompanionFromMenu(true);
  expect([main.visible, state.menuChecked]).toEqual([true, false]);
  expect(main.webContents.send).toHaveBeenCalledWith("companion:command", "show");
  // The page makes no second wish here: the one from before has to be enough.
  companion.restoreCompanion();
  await settled();
  expect([windows.length, state.menuChecked]).toEqual([1, true]);
});

test("the companion's page may ask to be hidden and nothing else, and no other page may ask that", async () => {
  const { shown, call, main } = setUp();
  const { webContents: page } = await shown();
  expect(await call(page, bridge.companionSetVisible, false)).toMatchObject({
    failure: { message: "Not allowed from the Pet window." },
  });
  // Both calls come from the wrong page and must leave no trace, while the same hide from the
  // companion's page gets through below.
  call(page, bridge.companionPublishPet, "gym");
  call(MAIN_PAGE, bridge.companionHide);
  expect([page.send.mock.calls, main.webContents.send.mock.calls]).toEqual([[], []]);

  call(page, bridge.companionHide);
  expect(main.webContents.send.mock.calls).toEqual([["companion:command", "hide"]]);
});

test("a window that closes with the application doesn't switch the companion off", async () => {
  const { shown, main, state } = setUp();
  const window = await shown();
  state.quitting = true;
  window.emit("close");
  expect(main.webContents.send).not.toHaveBeenCalled();
});

test("a lost page is loaded anew, and the companion is hidden when that keeps happening", async () => {
  const { main, shown, state } = setUp();
  const window = await shown();
  // The first three losses lead to a reload each, and the fourth to the end of the window.
  for (let loss = 1; loss <= 4; loss += 1) {
    window.webContents.emit("render-process-gone", {}, { reason: "crashed" });
  }
  expect(window.webContents.reload).toHaveBeenCalledTimes(3);
  expect([window.gone, state.menuChecked]).toEqual([true, false]);
  expect(main.webContents.send).toHaveBeenCalledWith("companion:command", "hide");
});

test("a drag is stored once, when it has settled or the window goes", async () => {
  const { shown, wish, settings } = setUp();
  const window = await shown();
  // Only these two are faked, since settled needs a real setImmediate.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  for (const x of [10, 20, 30]) {
    window.moveTo({ x, y: 5 });
    vi.advanceTimersByTime(200);
  }
  vi.runAllTimers();
  window.moveTo({ x: 40, y: 5 });
  // The window goes before the timers have run, so 40 must be stored on closing, and running the
  // timers afterwards must not store it twice.
  await wish(false);
  vi.runAllTimers();
  expect(settings.set.mock.calls).toEqual(
    [30, 40].map((x) => [{ companionWindowPos: { x, y: 5 } }]),
  );
  // The fake settings still answer an empty object, so the last place must come from memory.
  expect((await shown()).bounds).toMatchObject({ x: 40, y: 5 });
});

// At y 760 the window shows 800 - 760 = 40 pixels, just enough, and at 761 only 39. To the left, x
// -80 leaves -80 + 120 = 40 and -81 leaves 39. The place 1500.4 lies on the second display and is
// only rounded.
test.each([
  [
    { x: -80, y: 760 },
    { x: -80, y: 760 },
  ],
  [
    { x: -81, y: 0 },
    { x: 441, y: 340 },
  ],
  [
    { x: 0, y: 761 },
    { x: 441, y: 340 },
  ],
  [
    { x: 1500.4, y: 0 },
    { x: 1500, y: 0 },
  ],
])("the place %j becomes %j", (place, expected) => {
  expect(clampToVisible(place, [DISPLAY, { ...DISPLAY, x: 1001 }])).toEqual(expected);
});
