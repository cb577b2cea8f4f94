import { EventEmitter } from "node:events";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { App, CommandLine } from "electron";
import { application, executable } from "./application.ts";
import { cancellable } from "./cancellable.ts";
import { commandLine } from "./command-line.ts";
import { runDesktopProgram } from "./desktop-programs.ts";
import { announceStart, claimFolder, type InstanceLock } from "./instance-lock.ts";
import { countryCode, preferredLanguages, systemLocale } from "./languages.ts";
import { openWindows } from "./open-windows.ts";
import { startSuccessor } from "./relaunch.ts";

type PathName = Parameters<App["getPath"]>[0];

const home = homedir();
const chosenPaths = new Map<string, string>();
const ready = Promise.withResolvers<void>();
/** What has to end before the process may. */
const exitSteps: (() => Promise<unknown>)[] = [];

let name = application.name;
let userAgent: string | undefined;
let isReady = false;
let quitting = false;
let leaving = false;
let lock: InstanceLock | undefined;
let successorArgs: string[] | undefined;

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

const members = {
  commandLine: commandLine as CommandLine,
  get isPackaged() {
    return application.isPackaged;
  },
  get name() {
    return name;
  },
  /** Until the application sets its own, the browser sends the one that it was built with. */
  get userAgentFallback() {
    return userAgent ?? "Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko)";
  },
  set userAgentFallback(value: string) {
    userAgent = value;
  },
  getName: () => name,
  setName(value) {
    name = value;
  },
  getVersion: () => application.version,
  getAppPath: () => application.folder,
  getPath: (path) => chosenPaths.get(path) ?? defaultPaths[path](),
  setPath(path, value) {
    chosenPaths.set(path, value);
  },
  getLocale: () => preferredLanguages()[0] ?? "en-US",
  getLocaleCountryCode: countryCode,
  getSystemLocale: () => systemLocale() || "en-US",
  getPreferredSystemLanguages: preferredLanguages,
  /** The application's desktop entry has to be there. */
  setAsDefaultProtocolClient(scheme) {
    const kind = `x-scheme-handler/${scheme}`;
    runDesktopProgram("xdg-mime", "default", application.desktopName, kind);
    return true;
  },
  hasSingleInstanceLock: () => lock !== undefined,
  requestSingleInstanceLock(additionalData) {
    const folder = app.getPath("userData");
    lock ??= claimFolder(folder, ({ argv, workingDirectory, additionalData }) => {
      app.emit("second-instance", {}, argv, workingDirectory, additionalData);
    });
    if (lock) return true;
    const start = { argv: process.argv, workingDirectory: process.cwd(), additionalData };
    const announced = announceStart(folder, start);
    beforeExit(() => announced);
    return false;
  },
  releaseSingleInstanceLock() {
    lock?.release();
    lock = undefined;
  },
  isReady: () => isReady,
  whenReady: () => ready.promise,
  relaunch({ args = process.argv.slice(1) } = {}) {
    successorArgs = args;
  },
  quit() {
    if (quitting || !isAgreed("before-quit")) return;
    quitting = true;
    for (const window of openWindows) window.close();
    if (openWindows.size > 0 || !isAgreed("will-quit")) quitting = false;
    else leave(0);
  },
  exit(code = 0) {
    if (isReady) leave(code);
    else process.exit(code);
  },
} satisfies Partial<App>;

export const app = Object.defineProperties(
  new EventEmitter(),
  Object.getOwnPropertyDescriptors(members),
) as EventEmitter & typeof members;

export const beforeExit = (step: () => Promise<unknown>) => exitSteps.push(step);

export const chosenUserAgent = () => userAgent;

/** Called once the main script has run; one that quits in it never becomes ready. */
export function announceReady() {
  if (quitting) return;
  isReady = true;
  app.emit("ready", {}, {});
  ready.resolve();
}

export function windowClosed() {
  if (openWindows.size > 0 || quitting) return;
  if (!app.emit("window-all-closed")) app.quit();
}

function isAgreed(event: "before-quit" | "will-quit") {
  const details = cancellable({});
  app.emit(event, details);
  return !details.defaultPrevented;
}

async function leave(code: number) {
  if (leaving) return;
  leaving = true;
  quitting = true;
  app.emit("quit", {}, code);
  await Promise.allSettled(exitSteps.map((step) => step()));
  if (successorArgs) startSuccessor(successorArgs);
  process.exit(code);
}
