import { existsSync } from "node:fs";
import { dirname, resolve } from "node:path";
import type { Shell } from "electron";
import { runDesktopProgram } from "./desktop-programs.ts";

/** What the application has opened outside of itself, newest last. */
export const opened: { kind: "address" | "path" | "folder"; target: string }[] = [];

export const shell = {
  async openExternal(address) {
    // Parsed first: a text that is no address could reach the program as an option.
    const { href } = new URL(address);
    opened.push({ kind: "address", target: href });
    if (!(await runDesktopProgram("xdg-open", href))) throw new Error(`No program opens ${href}`);
  },
  async openPath(path) {
    const target = resolve(path);
    if (!existsSync(target)) return "Path does not exist";
    opened.push({ kind: "path", target });
    return (await runDesktopProgram("xdg-open", target)) ? "" : "Failed to open path";
  },
  showItemInFolder(path) {
    const target = resolve(path);
    opened.push({ kind: "folder", target });
    runDesktopProgram("xdg-open", dirname(target));
  },
} satisfies Partial<Shell>;
