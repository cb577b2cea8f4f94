import { registerHooks } from "node:module";
import { pathToFileURL } from "node:url";
import { announceReady, app } from "./app.ts";
import { application } from "./application.ts";
import { openControl } from "./control/server.ts";
import { findDesktop } from "./desktop.ts";
import { dialog } from "./dialog.ts";
import { waitForPredecessor } from "./relaunch.ts";
import { updateDisplays } from "./screen.ts";
import { session } from "./session.ts";
import { settings } from "./settings.ts";

const electronUrl = new URL("./electron.ts", import.meta.url).href;

waitForPredecessor();
registerHooks({
  resolve: (specifier, context, next) =>
    /^electron(\/(main|common))?$/.test(specifier)
      ? { url: electronUrl, shortCircuit: true }
      : next(specifier, context),
});

process.argv = application.argv;
Object.defineProperties(process, {
  type: { value: "browser" },
  resourcesPath: { value: settings.resources ?? application.folder },
  defaultApp: { value: application.isPackaged ? undefined : true },
});

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.on(signal, () => {
    // An application that listens itself decides.
    if (process.listenerCount(signal) === 1) app.quit();
  });
}

await import(pathToFileURL(application.main).href);

// From here on an error ends nothing, as long as the application has no handler of its own.
process.on("uncaughtException", (error) => {
  if (process.listenerCount("uncaughtException") > 1) return;
  dialog.showErrorBox("A JavaScript error occurred in the main process", error.stack ?? `${error}`);
});
// An application without a window or a timer runs on until it is quit.
setInterval(() => {}, 2 ** 30);
const desktop = await findDesktop().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
updateDisplays([desktop.screen]);
const { control } = settings;
if (control) app.once("ready", () => openControl(control));
app.emit("session-created", session.defaultSession);
announceReady();
