/*
 * Writes the drawn art to disk. With `--look` and a folder it saves only contact sheets there,
 * otherwise the pet registry and all pictures inside the app's renderer. Files are saved one after
 * another, so a failure leaves the earlier ones written.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { parseArgs } from "node:util";
import { OFFICE_KINDS } from "../../apps/desktop/src/renderer/pets/art/sheets.ts";
import { root } from "../lib/commands.ts";
import { CONTACT_SHEETS } from "./contact-sheets.ts";
import { drawFurniture, FURNITURE_NAMES } from "./furniture/pieces.ts";
import { drawSheet, SHEET_POSES } from "./office/poses.ts";
import { registryModule } from "./pets/pets.ts";

const renderer = join(root, "apps/desktop/src/renderer");
const { values, positionals } = parseArgs({
  options: { look: { type: "string" } },
  allowPositionals: true,
});

// An empty folder counts as none. Names of sheets matter only together with `--look`.
if (values.look) await writeContactSheets(values.look, positionals);
else await writePictures();

async function writePictures(): Promise<void> {
  await save(join(renderer, "pets/registry.generated.ts"), registryModule());
  const assets = join(renderer, "pets/art/assets");
  for (const kind of OFFICE_KINDS) {
    for (const pose of SHEET_POSES)
      await save(join(assets, kind, `${pose}.png`), drawSheet(kind, pose).png());
  }
  for (const name of FURNITURE_NAMES)
    await save(join(assets, "furniture", `${name}.png`), drawFurniture(name).png());
}

async function writeContactSheets(folder: string, names: readonly string[]): Promise<void> {
  for (const name of names.length ? names : Object.keys(CONTACT_SHEETS)) {
    // A name is looked up when its turn comes, so the sheets before an unknown one are already
    // saved.
    const draw = CONTACT_SHEETS[name];
    if (!draw)
      throw new Error(`No sheet "${name}". There are: ${Object.keys(CONTACT_SHEETS).join(", ")}`);
    const file = join(folder, `${name}.png`);
    await save(file, draw().png());
    console.log(file);
  }
}

async function save(file: string, content: Buffer | string): Promise<void> {
  // Makes missing parents too, and doesn't mind a folder that exists.
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content);
}
