import { EventEmitter } from "node:events";
import { setImmediate as settled } from "node:timers/promises";
import type { BrowserWindowConstructorOptions } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { inertServices } from "./desktop-services.ts";
import { createMainWindow, type MainWindowDeps } from "./main-window.ts";

function setUp(deps: object = {}) {
  const channelsOpen = Promise.withResolvers<void>();
  const webContents = Object.assign(new EventEmitter(), { id: 1 });
  const window = Object.assign(new EventEmitter(), {
    webContents,
    loadURL: vi.fn(async () => {}),
    isDestroyed: () => false,
    isVisible: vi.fn(() => true),
    isFocused: vi.fn(() => true),
    isMinimized: () => false,
    isFullScreen: vi.fn(() => false),
    setFullScreen: vi.fn(),
    getBounds: () => ({ x: 1400, y: 20, width: 1200, height: 800 }),
    setBounds: vi.fn(),
    hide: vi.fn(),
    show: vi.fn(),
    focus() {},
  });
  const newWindow = vi.fn((_options: BrowserWindowConstructorOptions) => window);
  const mainWindow = createMainWindow({
    app: {},
    screen: { getAllDisplays: () => [] },
    newWindow,
    services: () => ({ ...inertServices(() => {}), hasTray: () => true }),
    onShown() {},
    onGone() {},
    channelsOpen: channelsOpen.promise,
    pages: { main: "file:///index.html" },
    icon: { isEmpty: () => true },
    title: "orvanta",
    testLabel: null,
    ...deps,
  } as unknown as MainWindowDeps);
  mainWindow.create();
  return { mainWindow, window, newWindow, channelsOpen };
}

test("a window that is already open loads its page only when its calls will be answered", async () => {
  const { window, newWindow, channelsOpen } = setUp();
  await settled();
  expect(newWindow).toHaveBeenCalledOnce();
  expect(window.loadURL).not.toHaveBeenCalled();
  channelsOpen.resolve();
  await settled();
  expect(window.loadURL).toHaveBeenCalledExactlyOnceWith("file:///index.html");
});

function playPlatform(name: string): void {
  const { platform } = process;
  onTestFinished(() => void Object.defineProperty(process, "platform", { value: platform }));
  Object.defineProperty(process, "platform", { value: name });
}

test.each([
  ["win32", { height: 728, minHeight: 492 }],
  ["linux", { height: 688, minHeight: 452 }],
])(
  "on %s the window opens within its display, and can be made to fit on the smallest",
  (name, heights) => {
    playPlatform(name);
    const laptop = { bounds: { x: 0, y: 0 }, workAreaSize: { width: 1366, height: 728 } };
    const projector = { bounds: { x: 1366, y: 0 }, workAreaSize: { width: 960, height: 492 } };
    const { newWindow } = setUp({ screen: { getAllDisplays: () => [projector, laptop] } });
    const size = { width: 1200, minWidth: 800, ...heights };
    expect(newWindow.mock.lastCall?.[0]).toMatchObject(size);
  },
);

test("on macOS a window leaves the full screen before it hides", async () => {
  const dock = { isVisible: () => true, hide: vi.fn(), show: async () => {} };
  const { mainWindow, window } = setUp({ app: { dock } });
  window.isFullScreen.mockReturnValue(true);
  mainWindow.hide();
  expect(window.setFullScreen).toHaveBeenCalledExactlyOnceWith(false);
  expect(window.hide).not.toHaveBeenCalled();
  expect(dock.hide).not.toHaveBeenCalled();

  // Opened again meanwhile, it stays.
  await mainWindow.reveal();
  window.emit("leave-full-screen");
  expect(window.setFullScreen).toHaveBeenCalledOnce();

  mainWindow.hide();
  window.isFullScreen.mockReturnValue(false);
  window.emit("leave-full-screen");
  expect(window.hide).toHaveBeenCalledOnce();
  expect(dock.hide).toHaveBeenCalledOnce();
});

test("a window that is there keeps its snapped place on Windows, and the keyboard on macOS", async () => {
  playPlatform("win32");
  const onWindows = setUp();
  await onWindows.mainWindow.reveal();
  // A minimised one is visible again once it is restored.
  onWindows.window.isVisible.mockReturnValueOnce(false);
  await onWindows.mainWindow.reveal();
  expect(onWindows.window.show).not.toHaveBeenCalled();
  // So is one that was minimised when it went into the tray, but its page would stay blank.
  onWindows.mainWindow.hide();
  onWindows.window.isVisible.mockReturnValueOnce(false);
  await onWindows.mainWindow.reveal();
  expect(onWindows.window.show).toHaveBeenCalledOnce();
  onWindows.window.isVisible.mockReturnValue(false);
  await onWindows.mainWindow.reveal();
  expect(onWindows.window.show).toHaveBeenCalledTimes(2);

  playPlatform("darwin");
  const dock = { isVisible: () => true, show: vi.fn(async () => {}) };
  const onMac = setUp({ app: { dock } });
  await onMac.mainWindow.reveal();
  expect(dock.show).not.toHaveBeenCalled();
  expect(onMac.window.show).toHaveBeenCalledOnce();
});

const display = (x: number, width: number, height: number) => {
  const area = { x, y: 0, width, height };
  return { bounds: area, workArea: area, workAreaSize: area };
};

test.each([
  ["stays on a second display", [display(0, 1366, 728), display(1366, 1920, 1040)], null],
  [
    "leaves one that is gone",
    [display(0, 1920, 1040)],
    { x: 720, y: 20, width: 1200, height: 800 },
  ],
  ["fits on a smaller one", [display(0, 1024, 728)], { x: 0, y: 0, width: 1024, height: 728 }],
  ["keeps its lower end in sight", [display(1366, 1920, 800)], { x: 1400, y: 0, height: 800 }],
])("a window in the tray %s", async (_name, displays, moved) => {
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  onTestFinished(() => void vi.restoreAllMocks());
  const { mainWindow, window } = setUp({ screen: { getAllDisplays: () => displays } });
  window.isVisible.mockReturnValue(false);
  await mainWindow.reveal();
  if (moved)
    expect(window.setBounds).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(moved));
  else expect(window.setBounds).not.toHaveBeenCalled();
});

test("a question isn't hidden with a window that may be minimised", async () => {
  const showMessageBox = vi.fn(async () => ({ response: 1 }));
  const { mainWindow, window } = setUp({ dialog: { showMessageBox } });
  const question = { message: "Quit?" };
  await mainWindow.ask(question);
  expect(showMessageBox).toHaveBeenLastCalledWith(window, question);
  window.isFocused.mockReturnValue(false);
  await mainWindow.ask(question);
  expect(showMessageBox).toHaveBeenLastCalledWith(question);
});

test("on macOS a question brings its window along: alone it would stop the main process", async () => {
  playPlatform("darwin");
  const showMessageBox = vi.fn(async () => ({ response: 1 }));
  const dock = { isVisible: () => true, show: async () => {} };
  const { mainWindow, window } = setUp({ app: { dock }, dialog: { showMessageBox } });
  window.isFocused.mockReturnValue(false);
  const question = { message: "Quit?" };
  expect(await mainWindow.ask(question)).toBe(1);
  expect(window.show).toHaveBeenCalledOnce();
  expect(showMessageBox).toHaveBeenCalledExactlyOnceWith(window, question);
});
