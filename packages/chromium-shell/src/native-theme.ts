import { EventEmitter } from "node:events";

/** Only the tray asks for the desktop's colours, and no desktop bar shows its icon here. */
export const nativeTheme = Object.assign(new EventEmitter(), { shouldUseDarkColors: false });
