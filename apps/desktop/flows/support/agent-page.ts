import type { Page } from "playwright-core";

export async function openAgent(page: Page, name: string, tab: string): Promise<void> {
  await page.getByRole("link", { name: "Manage" }).click();
  await page.getByRole("table").getByRole("button", { name, exact: true }).click();
  await page.getByRole("tab", { name: tab }).click();
}
