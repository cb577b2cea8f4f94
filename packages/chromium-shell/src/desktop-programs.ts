import { spawn } from "node:child_process";
import { settings } from "./settings.ts";

/** Starts one of the desktop's own programs, and answers whether it did its work. */
export async function runDesktopProgram(command: string, ...args: string[]): Promise<boolean> {
  if (!settings.usesDesktop) return true;
  const child = spawn(command, args, { stdio: "ignore", detached: true });
  child.unref();
  return new Promise((resolve) => {
    child.once("error", () => resolve(false));
    child.once("exit", (code) => resolve(code === 0));
  });
}
