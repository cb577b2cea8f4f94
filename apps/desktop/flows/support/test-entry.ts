import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { build } from "vite";
import manifest from "../../../../package.json" with { type: "json" };

const desktop = join(import.meta.dirname, "../..");

/** Bundles the entry script that may choose another secret store, beside the built pages. */
export async function buildTestEntry(): Promise<string> {
  const folder = join(desktop, "out/test-entry");
  await build({
    configFile: false,
    root: desktop,
    logLevel: "warn",
    build: {
      ssr: "src/main/testing/entry.ts",
      outDir: folder,
      rollupOptions: { output: { entryFileNames: "index.js" } },
    },
  });
  const { name, productName, version, type } = manifest;
  await writeFile(
    join(folder, "package.json"),
    JSON.stringify({ name, productName, version, type }),
  );
  return folder;
}
