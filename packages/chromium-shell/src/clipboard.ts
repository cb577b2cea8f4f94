import { openWindows } from "./open-windows.ts";

let copied = "";

export const clipboard = {
  readText: () => copied,
  /** A page of the application puts the text on the desktop's clipboard. */
  async writeText(text: string) {
    copied = text;
    const [window] = openWindows;
    window?.webContents.copyText(text);
  },
};
