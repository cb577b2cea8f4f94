import { build } from "vite";

await build({
  configFile: false,
  root: import.meta.dirname,
  logLevel: "warn",
  build: { ssr: "src/index.ts", target: "node22", license: { fileName: "licenses.md" } },
  ssr: { noExternal: true },
});
