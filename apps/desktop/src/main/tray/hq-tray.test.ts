import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createHqTray } from "./hq-tray.ts";
import { resolveTrayAssets } from "./tray-icons.ts";
import type { TrayActions, TrayState } from "./tray-menu.ts";

const desktop = vi.hoisted(() => ({
  nativeTheme: { shouldUseDarkColors: false, on() {}, off() {} },
  menus: [] as EventEmitter[],
}));
vi.mock("electron", () => ({
  nativeTheme: desktop.nativeTheme,
  Menu: { buildFromTemplate: () => new EventEmitter() },
  Tray: class extends EventEmitter {
    setToolTip() {}
    setContextMenu = (menu: EventEmitter) => desktop.menus.push(menu);
  },
}));
vi.mock("./tray-icons.ts", () => ({ resolveTrayAssets: vi.fn(() => ({ base: {}, pulse: [] })) }));

const { platform } = process;
const on = (value: NodeJS.Platform) => Object.defineProperty(process, "platform", { value });

beforeEach(() => {
  vi.useFakeTimers();
  desktop.menus = [];
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  on(platform);
});

let agents = 1;
const createTray = () =>
  createHqTray({
    iconFolder: "tray",
    state: () => ({ label: "Studio", status: "running", agents, phones: 0 }) as TrayState,
    actions: { open() {} } as TrayActions,
    onMenuOpen() {},
  });

test.each([
  ["ubuntu:GNOME", false, true],
  ["Unity", false, true],
  ["KDE", false, false],
  ["KDE", true, true],
])("on %s with a dark theme: %s, the icon is white: %s", (desktopName, isDark, light) => {
  on("linux");
  vi.stubEnv("XDG_CURRENT_DESKTOP", desktopName);
  desktop.nativeTheme.shouldUseDarkColors = isDark;
  createTray();
  expect(resolveTrayAssets).toHaveBeenLastCalledWith("tray", { light });
});

test("the menu stays as long as it tells no news, and on macOS until its click has come", () => {
  on("darwin");
  const tray = createTray();
  tray.refresh();
  expect(desktop.menus).toHaveLength(1);
  agents += 1;
  const [menu] = desktop.menus;
  menu?.emit("menu-will-show");
  tray.refresh();
  menu?.emit("menu-will-close");
  menu?.emit("menu-will-show");
  vi.runAllTimers();
  menu?.emit("menu-will-close");
  tray.refresh();
  expect(desktop.menus).toHaveLength(1);
  vi.runAllTimers();
  expect(desktop.menus).toHaveLength(2);
});
