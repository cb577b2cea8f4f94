import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "electron-vite";

export default defineConfig({
  main: { build: { outDir: "out/main", lib: { entry: "src/main/index.ts" } } },
  preload: {
    build: {
      outDir: "out/bridge",
      lib: { entry: "src/bridge/index.ts" },
      // A sandboxed preload script can only be one CommonJS file.
      rollupOptions: { output: { format: "cjs", entryFileNames: "index.cjs" } },
    },
  },
  renderer: {
    root: "src/renderer",
    build: { outDir: "out/renderer", rollupOptions: { input: "src/renderer/index.html" } },
    plugins: [react(), tailwindcss()],
  },
});
