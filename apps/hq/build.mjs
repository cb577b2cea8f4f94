import { build } from "vite";

await build({
  configFile: false,
  root: import.meta.dirname,
  logLevel: "warn",
  build: { ssr: "src/index.ts", target: "node22" },
  ssr: { noExternal: true },
});
