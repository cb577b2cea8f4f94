import { EventEmitter } from "node:events";
import { setImmediate as settled } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { inertServices } from "./desktop-services.ts";
import { createMainWindow, type MainWindowDeps } from "./main-window.ts";

test("a window that is already open loads its page only when its calls will be answered", async () => {
  const channelsOpen = Promise.withResolvers<void>();
  const webContents = Object.assign(new EventEmitter(), { id: 1, setWindowOpenHandler() {} });
  const loadURL = vi.fn(async () => {});
  const newWindow = vi.fn(() => Object.assign(new EventEmitter(), { webContents, loadURL }));
  const { create } = createMainWindow({
    newWindow,
    services: () => inertServices(() => {}),
    channelsOpen: channelsOpen.promise,
    pages: { main: "file:///index.html" },
    icon: { isEmpty: () => true },
    title: "orvanta",
    testLabel: null,
  } as unknown as MainWindowDeps);

  create();
  await settled();
  expect(newWindow).toHaveBeenCalledOnce();
  expect(loadURL).not.toHaveBeenCalled();
  channelsOpen.resolve();
  await settled();
  expect(loadURL).toHaveBeenCalledExactlyOnceWith("file:///index.html");
});
