/** What an application gets when it imports "electron". */
import { EventEmitter } from "node:events";

export { app } from "./app.ts";
export { BrowserWindow } from "./browser-window.ts";
export { clipboard } from "./clipboard.ts";
export { dialog } from "./dialog.ts";
export { ipcMain } from "./ipc-main.ts";
export { Menu, MenuItem } from "./menu.ts";
export { nativeImage } from "./native-image.ts";
export { nativeTheme } from "./native-theme.ts";
export { net } from "./net.ts";
export { Notification } from "./notification.ts";
export { powerMonitor } from "./power-monitor.ts";
export { protocol } from "./protocol.ts";
export { safeStorage } from "./safe-storage.ts";
export { screen } from "./screen.ts";
export { session } from "./session.ts";
export { shell } from "./shell.ts";
export { Tray } from "./tray.ts";

/** The platform's own updater has nothing to do here; others announce their restart through it. */
export const autoUpdater = new EventEmitter();
