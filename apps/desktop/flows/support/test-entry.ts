import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { build } from "esbuild";
import manifest from "../../../../package.json" with { type: "json" };

const desktop = join(import.meta.dirname, "../..");

/** Bundles the entry script that may choose another secret store, beside the built pages. */
export async function buildTestEntry(): Promise<string> {
  const folder = join(desktop, "out/test-entry");
  await build({
    entryPoints: [join(desktop, "src/main/testing/entry.ts")],
    outfile: join(folder, "index.js"),
    bundle: true,
    packages: "external",
    platform: "node",
    format: "esm",
  });
  const { name, productName, version, type } = manifest;
  await writeFile(
    join(folder, "package.json"),
    JSON.stringify({ name, productName, version, type }),
  );
  return folder;
}
