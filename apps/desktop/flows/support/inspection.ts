import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { Page } from "playwright-core";

/** What is wrong with what the page shows now. */
export async function inspect(page: Page): Promise<string[]> {
  return [...(await seriousFaults(page)), ...(await overflows(page))];
}

/** What axe-core calls serious or critical, each with the element that it means. */
export async function seriousFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => "axe" in window))) {
    const axe = createRequire(import.meta.url).resolve("axe-core/axe.min.js");
    await page.evaluate(await readFile(axe, "utf8"));
  }
  await atRest(page);
  return page.evaluate(async () => {
    const { axe } = window as unknown as { axe: typeof import("axe-core") };
    const { violations } = await axe.run({ resultTypes: ["violations"] });
    return violations
      .filter(({ impact }) => impact === "serious" || impact === "critical")
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
  });
}

/** Text other than code that is wider than its box, and areas that scroll sideways without being made for it. */
const overflows = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const spills = (element: Element) => {
      if (element.clientWidth <= 1 || element.scrollWidth <= element.clientWidth + 1) return false;
      if (element === document.body || element.matches(".overflow-y-auto")) return true;
      if (element.closest("pre")) return false;
      const hasText = [...element.childNodes].some((node) => node instanceof Text);
      return hasText && getComputedStyle(element).overflowX === "visible";
    };
    return [...document.querySelectorAll("body, body *")]
      .filter(spills)
      .map((element) => `overflow: ${element.outerHTML.slice(0, 200)}`);
  });

/** Once nothing is being read or fades in any more: half-faded text has too little contrast. */
export async function atRest(page: Page): Promise<void> {
  await page.waitForFunction(
    () =>
      !document.querySelector("[role=status].animate-appear-late") &&
      document
        .getAnimations()
        .every(
          ({ effect, playState }) =>
            playState !== "running" || effect?.getTiming().iterations === Infinity,
        ),
  );
}
