import type { Page } from "playwright-core";

/** From now on notes what a screen reader is given to say; the answer tells all of it. */
export async function listen(page: Page): Promise<() => Promise<string>> {
  const heard = await page.evaluateHandle(() => {
    const texts: string[] = [];
    Object.assign(document, { ariaNotify: (text: string) => texts.push(text) });
    return texts;
  });
  return () => heard.evaluate((texts) => texts.join("\n"));
}
