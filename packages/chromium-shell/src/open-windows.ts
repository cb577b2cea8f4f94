import type { BrowserWindow } from "./browser-window.ts";

/** Every window that has not been closed. */
export const openWindows = new Set<BrowserWindow>();
