import type { BrowserWindow } from "electron";
import type { PushToPage } from "./channel-registry.ts";

export const createPushToPage =
  (window: () => BrowserWindow | undefined): PushToPage =>
  (method, ...args) =>
    window()?.webContents.send(method.channel, ...args);
