import type { Page } from "playwright-core";

/** From now on notes what a screen reader is given to say; the answer tells all of it. */
export async function listen(page: Page): Promise<() => Promise<string>> {
  const heard = await page.evaluateHandle(() => {
    const texts: string[] = [];
    const { ariaNotify } = Document.prototype as { ariaNotify?: (text: string) => void };
    document.ariaNotify = (text) => {
      texts.push(text);
      ariaNotify?.call(document, text);
    };
    return texts;
  });
  return () => heard.evaluate((texts) => texts.join("\n"));
}
