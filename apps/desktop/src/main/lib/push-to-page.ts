import type { BrowserWindow } from "electron";
import type { ArgsOf, EventMethod } from "../../shared/bridge-kinds.ts";

/** Sends an event to the page of the live main window; without one it is dropped. */
export type PushToPage = <Method extends EventMethod<readonly unknown[]>>(
  method: Method,
  ...args: ArgsOf<Method>
) => void;

export const createPushToPage =
  (window: () => BrowserWindow | undefined): PushToPage =>
  (method, ...args) => {
    const page = window()?.webContents;
    // Electron would write an error into the log for each event that a lost page can't take.
    if (page && !page.isCrashed()) page.send(method.channel, ...args);
  };
