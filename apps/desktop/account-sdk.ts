import { globSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join } from "node:path";
import type { Plugin } from "vite";

const folder = dirname(createRequire(import.meta.url).resolve("@clerk/clerk-js"));
const parts = globSync("*_clerk.native_*.js", { cwd: folder });
const read = (part: string) => readFileSync(join(folder, part), "utf8");

/**
 * The account SDK in its form for applications, a fifth as large: what few accounts need, such as
 * wallets, it loads from beside the page when somebody does.
 */
export const accountSdkInParts: Plugin = {
  name: "account-sdk-in-parts",
  enforce: "pre",
  resolveId: {
    filter: { id: /^@clerk\/clerk-js$/ },
    handler: () => join(folder, "clerk.native.js"),
  },
  generateBundle() {
    for (const part of parts) this.emitFile({ type: "asset", fileName: part, source: read(part) });
  },
  configureServer({ middlewares }) {
    middlewares.use((request, response, next) => {
      const part = parts.find((part) => part === basename(request.url ?? ""));
      if (!part) return next();
      response.setHeader("Content-Type", "text/javascript");
      response.end(read(part));
    });
  },
};
