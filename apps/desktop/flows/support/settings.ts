import type { Page } from "playwright-core";

/** Opens a page of the settings the way a user does: through the sidebar and the rail. */
export async function openSettings(page: Page, name: string): Promise<void> {
  const heading = (name: string) => page.getByRole("heading", { name, exact: true, level: 2 });
  await page.getByRole("link", { name: "Settings", exact: true }).click();
  // Until then the page that is being left still shows, and may bear the very heading waited for.
  await heading("General").waitFor();
  await page
    .getByRole("navigation", { name: "Settings sections" })
    .getByRole("link", { name, exact: true })
    .click();
  await heading(name).waitFor();
}
