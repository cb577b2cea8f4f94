import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { root } from "../lib/commands.ts";
import { chromium as browserProgram, findProgram } from "../system/packages.ts";

/**
 * Draws the icons of the application and of the menu bar from the product's mark. Run it after a
 * change of the drawing and keep the files that it writes.
 */
const renderer = join(root, "apps/desktop/src/renderer/ui");
const build = join(root, "apps/desktop/build");

/** The mark's flock on a grid of 16 by 16, where the whole mark would be a blur: the last one leads. */
const flock = [
  "M5 8 0 5.5 1.25 8 0 10.5z",
  "M8 2.5 3 0 4.25 2.5 3 5zM8 13.5 3 11 4.25 13.5 3 16z",
  "M16 8 8 4 10 8 8 12z",
];

/** With a number only that part of the flock is solid. */
const drawFlock = (solid?: number) =>
  flock
    .map((path, part) => {
      const opacity = solid === undefined || solid === part ? 1 : 0.35;
      return `<path fill-opacity="${opacity}" d="${path}"/>`;
    })
    .join("");

const mark = await readFile(join(renderer, "orvanta-mark.svg"), "utf8");
const browser = await chromium.launch({
  executablePath: findProgram(browserProgram.programs),
  args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
});

async function save(file: string, size: number, picture: string, scale = 1): Promise<void> {
  const page = await browser.newPage({
    viewport: { width: size, height: size },
    deviceScaleFactor: scale,
  });
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${picture}`);
  await page.screenshot({ path: join(build, file), omitBackground: true });
  await page.close();
}

await save("icon.png", 512, `<div style="border-radius: 21.1%; overflow: hidden">${mark}</div>`);
const frames = { trayTemplate: undefined, "pulse-1": 0, "pulse-2": 1, "pulse-3": 2 };
for (const [name, solid] of Object.entries(frames)) {
  const picture = `<svg viewBox="0 0 16 16">${drawFlock(solid)}</svg>`;
  await save(`tray/${name}.png`, 16, picture);
  await save(`tray/${name}@2x.png`, 16, picture, 2);
}
await browser.close();
