import { readFileSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { settings } from "./settings.ts";

interface Manifest {
  name?: string;
  productName?: string;
  desktopName?: string;
  version?: string;
  main?: string;
}

/** The executable of this layer: what Electron's own binary would be. */
export const executable = fileURLToPath(new URL("../bin/electron", import.meta.url));

const args = process.argv.slice(2);
const location = resolve(args.find((arg) => !arg.startsWith("-")) ?? ".");
const folder = statSync(location).isDirectory() ? location : dirname(location);
const manifest = readManifest();

/** The application that this process runs, read from the command line as Electron reads it. */
export const application = {
  folder,
  main: createRequire(join(folder, "package.json")).resolve(
    location === folder ? resolve(folder, manifest.main ?? "index.js") : location,
  ),
  name: manifest.productName ?? manifest.name ?? "Electron",
  desktopName: manifest.desktopName ?? `${manifest.name}.desktop`,
  version: manifest.version ?? "0.0.0",
  isPackaged: settings.resources !== undefined,
  /** A packaged application isn't named on its own command line. */
  argv: [
    executable,
    ...(settings.resources === undefined ? args : args.filter((arg) => resolve(arg) !== location)),
  ],
};

function readManifest(): Manifest {
  try {
    return JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  } catch {
    return {};
  }
}
