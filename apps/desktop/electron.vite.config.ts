import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "electron-vite";
import type { Plugin } from "vite";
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

/** An open window loads each screen when it is first shown, and would find it gone. */
const emptyOutDir = false;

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

export default defineConfig({
  main: {
    root: import.meta.dirname,
    build: {
      outDir: "out/main",
      emptyOutDir,
      lib: { entry: source("main/index.ts") },
      externalizeDeps: { include: Object.keys(manifest.dependencies) },
    },
    // A build keeps its identity, whatever the environment says when it runs.
    define: {
      "process.env.ORVANTA_DESKTOP_ENV": JSON.stringify(environment),
      "process.env.ORVANTA_DESKTOP_CHANNEL": JSON.stringify(channel),
      "process.env.ORVANTA_RENDERER_SCHEME": JSON.stringify(scheme),
    },
    plugins: [environmentFile],
  },
  preload: {
    root: import.meta.dirname,
    build: {
      outDir: "out/bridge",
      emptyOutDir,
      lib: { entry: source("bridge/index.ts") },
      // A sandboxed preload script can only be one CommonJS file.
      externalizeDeps: { exclude: ["@clerk/electron"] },
      rollupOptions: { output: { format: "cjs", entryFileNames: "index.cjs" } },
    },
  },
  renderer: {
    root: source("renderer"),
    build: {
      outDir: "out/renderer",
      emptyOutDir,
      minify: true,
      modulePreload: { polyfill: false },
      // Beside the scripts, to look up the line and column of an error report.
      sourcemap: "hidden",
      rollupOptions: {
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
      pagePolicy,
      preloadStartScripts,
      withoutScrollStorage,
    ],
  },
});
