import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";

export const button = (page: Page, name: string | RegExp): Locator =>
  page.getByRole("main").getByRole("button", { name, exact: true });

export const hasFocus = (control: Locator) =>
  expect.poll(() => control.evaluate((element) => element === document.activeElement)).toBe(true);

export async function openAgent(page: Page, name: string, tab: string): Promise<void> {
  await page.getByRole("link", { name: "Manage" }).click();
  await page.getByRole("table").getByRole("button", { name, exact: true }).click();
  await page.getByRole("tab", { name: tab }).click();
}
