import { expect, test } from "vitest";
import { AFTER_SETUP, startApp } from "./support/app.ts";
import { hasFocus } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { seriousFaults } from "./support/inspection.ts";

test("closing the window says that the HQ stays, until it is told not to", async () => {
  const { page, control, home } = await startApp({ settings: AFTER_SETUP });
  const sheet = page.getByRole("dialog", { name: "Your HQ keeps running" });
  const isVisible = async () => (await control.windows())[0]?.visible;
  await page.getByRole("button", { name: "Robin", exact: true }).waitFor();
  const hqs = runningHqs(home.data);

  await control.closeWindow();
  await sheet.waitFor();
  await page.keyboard.press("Escape");
  await sheet.waitFor({ state: "hidden" });
  expect(await isVisible()).toBe(true);

  await control.closeWindow();
  await page.getByLabel("Do not show this again").check();
  await page.getByRole("button", { name: "Close the window, keep the HQ running" }).click();
  await expect.poll(isVisible).toBe(false);

  await control.clickTrayItem("Open orvanta Desktop");
  await expect.poll(isVisible).toBe(true);
  await control.closeWindow();
  await expect.poll(isVisible).toBe(false);
  expect(hqs).toHaveLength(1);
  expect(runningHqs(home.data)).toEqual(hqs);
});

test("the shell works by keyboard and has its names", async () => {
  const { page } = await startApp({ settings: AFTER_SETUP });
  const agent = page.getByRole("button", { name: "Robin", exact: true });
  await agent.waitFor();
  expect(await seriousFaults(page)).toEqual([]);

  await page.keyboard.press("Control+/");
  const sheet = page.getByRole("dialog", { name: "Keyboard shortcuts" });
  await sheet.waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.press("Control+/");
  await sheet.waitFor({ state: "hidden" });

  await page.keyboard.press("Control+n");
  await page.getByRole("dialog", { name: "Select agent" }).waitFor();
  await page.keyboard.press("Escape");

  await page.keyboard.press("Control+b");
  await page.getByRole("button", { name: "Expand sidebar" }).first().waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  await agent.focus();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Collapse sidebar" }).first().waitFor();
  expect(await agent.getAttribute("aria-expanded")).toBe("true");
  expect(await hasFocus(agent)).toBe(true);
});
