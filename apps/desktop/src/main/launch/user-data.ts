import { join } from "node:path";
import type { App } from "electron";
import { ensurePrivateFolder } from "../lib/files.ts";
import { devChannel } from "./app-title.ts";

/** Gives development and test runs a folder of their own for the shell's data. */
export function applyUserDataDir(app: App, env: NodeJS.ProcessEnv): string {
  const standard = app.getPath("userData");
  const folder = app.isPackaged
    ? standard
    : env.KM_DATA_DIR
      ? join(env.KM_DATA_DIR, "shell")
      : `${standard}-dev`;
  ensurePrivateFolder(folder);
  if (app.isPackaged) return folder;
  app.setPath("userData", folder);
  app.setPath("sessionData", folder);
  return folder;
}

/** Keeps a development run apart from an installed application of the same name. */
export const devAppName = (name: string, env: NodeJS.ProcessEnv): string =>
  devChannel(env) === "dev" ? `${name}-dev` : name;

export function applyDevAppName(app: App, env: NodeJS.ProcessEnv): void {
  if (!app.isPackaged) app.setName(devAppName(app.getName(), env));
}
