import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { App } from "electron";
import { devChannel } from "./app-title.ts";

/** Gives development and test runs a folder of their own for the shell's data. */
export function applyUserDataDir(app: App, env: NodeJS.ProcessEnv): string {
  const standard = app.getPath("userData");
  if (app.isPackaged) return standard;
  const folder = env.KM_DATA_DIR ? join(env.KM_DATA_DIR, "shell") : `${standard}-dev`;
  mkdirSync(folder, { recursive: true });
  app.setPath("userData", folder);
  app.setPath("sessionData", folder);
  return folder;
}

/** Keeps a development run apart from an installed application of the same name. */
export function applyDevAppName(app: App, env: NodeJS.ProcessEnv): void {
  if (!app.isPackaged && devChannel(env) === "dev") app.setName(`${app.getName()}-dev`);
}
