import { spawn } from "node:child_process";
import type { App } from "electron";

/** Starts the application again once it has quit. */
export function startAgain(
  app: Pick<App, "once" | "relaunch" | "releaseSingleInstanceLock">,
  { env, execPath, argv }: Pick<NodeJS.Process, "env" | "execPath" | "argv"> = process,
): void {
  const { APPIMAGE: image, APPDIR: folder } = env;
  // What somebody starts from the terminal of an AppImage inherits its variables.
  const isImage = image && folder && execPath.startsWith(folder);
  if (!isImage) {
    app.relaunch();
    return;
  }
  // Electron would start the program in the image's folder, which may be gone with this process.
  app.once("quit", () => {
    app.releaseSingleInstanceLock();
    spawn(image, argv.slice(1), { detached: true, stdio: "ignore" }).unref();
  });
}
