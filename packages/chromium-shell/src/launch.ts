import { registerHooks } from "node:module";
import { pathToFileURL } from "node:url";
import { announceReady, app } from "./app.ts";
import { application } from "./application.ts";
import { openControl } from "./control/server.ts";
import { settings } from "./settings.ts";

const electronUrl = new URL("./electron.ts", import.meta.url).href;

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

for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => app.quit());

if (settings.control) openControl(settings.control);
await import(pathToFileURL(application.main).href);
announceReady();
