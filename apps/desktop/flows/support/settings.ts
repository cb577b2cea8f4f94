import type { Page } from "playwright-core";

/** Opens a page of the settings the way a user does: through the sidebar and the rail. */
export async function openSettings(page: Page, name: string): Promise<void> {
  await page.getByRole("link", { name: "Settings", exact: true }).click();
  await page
    .getByRole("navigation", { name: "Settings sections" })
    .getByRole("link", { name, exact: true })
    .click();
  await page.getByRole("heading", { name, exact: true, level: 2 }).waitFor();
}
