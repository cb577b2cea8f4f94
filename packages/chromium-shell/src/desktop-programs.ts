import { spawn } from "node:child_process";
import { findDesktop } from "./desktop.ts";

const PATIENCE_MS = 3000;

/**
 * Starts one of the desktop's own programs, and answers whether it did its work. Without a desktop
 * nothing starts: the control socket tells what would have been opened.
 */
export async function runDesktopProgram(command: string, ...args: string[]): Promise<boolean> {
  if (!(await findDesktop()).managed) return true;
  const child = spawn(command, args, { stdio: "ignore", detached: true });
  child.unref();
  return new Promise((resolve) => {
    child.once("error", () => resolve(false));
    child.once("exit", (code) => resolve(code === 0));
    // Without a desktop environment "xdg-open" runs until the browser that it started is closed.
    setTimeout(resolve, PATIENCE_MS, true);
  });
}
