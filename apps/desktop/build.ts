import { globSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "vite";
import { bridge, main, NEW, page } from "./vite.config.ts";

await Promise.all([main, bridge, page].map((config) => build(config)));

// An open window loads each screen when it is first shown, and may do so at any moment: it finds every
// file whole, those of the last build too, and a page only once all is there that this one loads.
const out = join(import.meta.dirname, "out");
const isPage = (file: string) => Number(file.endsWith(".html"));
const files = globSync(`${NEW}*/**/*.*`, { cwd: out });
for (const file of files.toSorted((one, other) => isPage(one) - isPage(other))) {
  const place = join(out, file.slice(NEW.length));
  mkdirSync(dirname(place), { recursive: true });
  renameSync(join(out, file), place);
}
for (const folder of globSync(`${NEW}*`, { cwd: out }))
  rmSync(join(out, folder), { recursive: true });
