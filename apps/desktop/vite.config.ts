import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import type { InlineConfig, Plugin } from "vite";
import { accountSdkInParts } from "./account-sdk.ts";
import manifest from "./package.json" with { type: "json" };
import { pagePolicy } from "./page-policy.ts";
import {
  isCompiledAhead,
  preloadStartScripts,
  startScripts,
  withoutScrollStorage,
} from "./start-scripts.ts";

const source = (path: string) => join(import.meta.dirname, "src", path);

const environment = process.env.ORVANTA_DESKTOP_ENV || "production";
const channel = process.env.ORVANTA_DESKTOP_CHANNEL || "production";
const scheme = process.env.ORVANTA_RENDERER_SCHEME || (channel === "production" ? "orvanta" : "");

/** Each is built beside the folder of the last build, whose place it then takes. */
export const NEW = "new-";

const buildInto = (folder: string, target = "node24"): InlineConfig["build"] => ({
  target,
  outDir: join(import.meta.dirname, "out", `${NEW}${folder}`),
  emptyOutDir: true,
  // What is built in has to be passed on with its licences.
  license: { fileName: "licenses.md" },
});
const forNode: InlineConfig = {
  configFile: false,
  root: import.meta.dirname,
  logLevel: "warn",
  ssr: { noExternal: true, external: ["electron", ...Object.keys(manifest.dependencies)] },
};

/** Tells a started build, before its own code runs, which environment it was made for. */
const environmentFile: Plugin = {
  name: "desktop-environment-file",
  generateBundle() {
    this.emitFile({
      type: "asset",
      fileName: "desktop-environment.json",
      source: JSON.stringify({ environment }),
    });
  },
};

/** Vite collects the licences of scripts alone. */
const fontLicenses: Plugin = {
  name: "font-licenses",
  generateBundle() {
    const { resolve } = createRequire(import.meta.url);
    const fonts = Object.keys(manifest.devDependencies).filter((name) => /^@fontsource/.test(name));
    const texts = fonts.map((name) =>
      readFileSync(join(dirname(resolve(name)), "LICENSE"), "utf8"),
    );
    this.emitFile({ type: "asset", fileName: "font-licenses.txt", source: texts.join("\n\n") });
  },
};

export const main: InlineConfig = {
  ...forNode,
  build: {
    ...buildInto("main"),
    ssr: source("main/index.ts"),
    rolldownOptions: { output: { chunkFileNames: "[name]-[hash].js" } },
  },
  // A build keeps its identity, whatever the environment says when it runs.
  define: {
    "process.env.ORVANTA_DESKTOP_ENV": JSON.stringify(environment),
    "process.env.ORVANTA_DESKTOP_CHANNEL": JSON.stringify(channel),
    "process.env.ORVANTA_RENDERER_SCHEME": JSON.stringify(scheme),
  },
  plugins: [environmentFile],
};

/** A sandboxed preload script can only be one CommonJS file. */
export const bridge: InlineConfig = {
  ...forNode,
  build: {
    ...buildInto("bridge"),
    ssr: source("bridge/index.ts"),
    rolldownOptions: { output: { format: "cjs", entryFileNames: "index.cjs" } },
  },
};

export const page: InlineConfig = {
  configFile: false,
  root: source("renderer"),
  base: "./",
  logLevel: "warn",
  build: {
    ...buildInto("renderer", "chrome150"),
    minify: true,
    modulePreload: { polyfill: false },
    // Beside the scripts, to look up the line and column of an error report.
    sourcemap: "hidden",
    rolldownOptions: {
      input: [source("renderer/index.html"), source("renderer/companion.html")],
      // Joined by a hyphen, name and hash would look like a secret, and error reports would drop them.
      output: {
        entryFileNames: "assets/[name].[hash].js",
        chunkFileNames: "assets/[name].[hash].js",
        // Error reports name the functions.
        minify: {
          mangle: { keepNames: true },
          compress: { keepNames: { function: true, class: true } },
          // One other character makes the browser decode and hold a whole script at twice the size.
          codegen: { asciiOnly: true },
        },
        codeSplitting: { groups: startScripts },
        postBanner: ({ name }) => (isCompiledAhead(name) ? "//# allFunctionsCalledOnLoad" : ""),
      },
    },
  },
  define: {
    "import.meta.env.ORVANTA_DESKTOP_CHANNEL": JSON.stringify(channel),
    "import.meta.env.ORVANTA_RENDERER_SCHEME": JSON.stringify(scheme),
  },
  plugins: [
    react(),
    tailwindcss(),
    accountSdkInParts,
    fontLicenses,
    pagePolicy,
    preloadStartScripts,
    withoutScrollStorage,
  ],
};
