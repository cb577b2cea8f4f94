import { expect, test } from "vitest";
import { startApp } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";

test("from an empty home to the first answer", async () => {
  const cloud = await startTestCloud();
  const { page, home, output } = await startApp({ env: cloud.applicationEnv });
  await page.getByLabel("Email address").fill("ada@example.test");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
  await page.keyboard.type(await cloud.mailedCode());
  await page.getByLabel("Password", { exact: true }).fill("long enough");
  await page.keyboard.press("Enter");
  await page.waitForTimeout(4000);
  await page.screenshot({ path: "/tmp/gallery/r1.png" });
  console.log(output());
});
