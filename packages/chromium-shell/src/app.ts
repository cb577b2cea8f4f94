import { EventEmitter } from "node:events";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { App } from "electron";
import { application, executable } from "./application.ts";
import { cancellable } from "./cancellable.ts";
import { openWindows } from "./open-windows.ts";

type PathName = Parameters<App["getPath"]>[0];

const home = homedir();
const chosenPaths = new Map<PathName, string>();
let name = application.name;

const defaultPaths: Record<PathName, () => string> = {
  home: () => home,
  appData: () => process.env.XDG_CONFIG_HOME || join(home, ".config"),
  assets: () => application.folder,
  userData: () => join(app.getPath("appData"), application.name),
  sessionData: () => app.getPath("userData"),
  temp: () => tmpdir(),
  exe: () => executable,
  module: () => executable,
  desktop: () => join(home, "Desktop"),
  documents: () => join(home, "Documents"),
  downloads: () => join(home, "Downloads"),
  music: () => join(home, "Music"),
  pictures: () => join(home, "Pictures"),
  videos: () => join(home, "Videos"),
  recent: () => join(home, "Recent"),
  logs: () => join(app.getPath("userData"), "logs"),
  crashDumps: () => join(app.getPath("userData"), "Crashpad"),
};

const ready = Promise.withResolvers<void>();
let isReady = false;
let quitting = false;

const members = {
  get isPackaged() {
    return application.isPackaged;
  },
  get name() {
    return name;
  },
  set name(value: string) {
    name = value;
  },
  getName: () => name,
  setName(value) {
    name = value;
  },
  getVersion: () => application.version,
  getAppPath: () => application.folder,
  getPath: (path) => chosenPaths.get(path) ?? defaultPaths[path](),
  setPath(path, value) {
    chosenPaths.set(path as PathName, value);
  },
  isReady: () => isReady,
  whenReady: () => ready.promise,
  quit() {
    setImmediate(quit);
  },
  exit(code = 0) {
    leave(code);
  },
} satisfies Partial<App>;

export const app = Object.defineProperties(
  new EventEmitter(),
  Object.getOwnPropertyDescriptors(members),
) as EventEmitter & typeof members;

/** What has to end before the process may. */
export const exitSteps: (() => Promise<void>)[] = [];

/** Called once the main script has run. */
export function announceReady() {
  isReady = true;
  app.emit("ready", {}, {});
  ready.resolve();
}

export function windowClosed() {
  if (openWindows.size > 0 || quitting) return;
  if (!app.emit("window-all-closed")) app.quit();
}

async function quit() {
  if (quitting || !agreed("before-quit")) return;
  quitting = true;
  for (const window of openWindows) window.close();
  if (openWindows.size > 0 || !agreed("will-quit")) {
    quitting = false;
    return;
  }
  leave(0);
}

function agreed(event: "before-quit" | "will-quit") {
  const details = cancellable({});
  app.emit(event, details);
  return !details.defaultPrevented;
}

async function leave(code: number) {
  quitting = true;
  app.emit("quit", {}, code);
  if (isReady) await Promise.allSettled(exitSteps.map((step) => step()));
  process.exit(code);
}
