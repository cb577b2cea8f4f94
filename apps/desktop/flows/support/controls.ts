import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";
import type { RunningApp } from "./app.ts";

export const button = (place: Page | Locator, name: string | RegExp): Locator =>
  place.getByRole("button", { name, exact: true });

/** Of the screen itself, where the sidebar may have one of the same name. */
export const mainButton = (page: Page, name: string | RegExp): Locator =>
  button(page.getByRole("main"), name);

export const card = (page: Page, name: string): Locator =>
  page.getByRole("region", { name, exact: true });

export const hasFocus = (control: Locator): Promise<boolean> =>
  control.evaluate((element) => element === document.activeElement);

export const focusReaches = (control: Locator): Promise<void> =>
  expect.poll(() => hasFocus(control), { message: `The focus on ${control}` }).toBe(true);

/** A page that is too busy to ask within a second lets its window close. */
export async function closeUntilAsked({ control, page }: RunningApp): Promise<Locator> {
  const sheet = page.getByRole("dialog", { name: "Your HQ keeps running" });
  await expect
    .poll(async () => {
      await control.closeWindow();
      return sheet.waitFor({ timeout: 2000 }).then(
        () => true,
        () => false,
      );
    })
    .toBe(true);
  return sheet;
}

export async function pressKeys(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}
