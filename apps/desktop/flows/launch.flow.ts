import { expect, test } from "vitest";
import { AFTER_SETUP, startApp } from "./support/app.ts";
import { endHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";

test("a new computer begins with the set-up", async () => {
  const { page } = await startApp();
  await page.getByText("Step 1 of 4").waitFor();
  expect(await page.getByRole("navigation", { name: "Main" }).count()).toBe(0);
});

test("an HQ that does not start says why, and is started again", async () => {
  const first = await startApp({ settings: AFTER_SETUP });
  await first.page.getByRole("button", { name: "Robin", exact: true }).waitFor();
  await first.control.exit();
  await first.exited;
  await endHqs(first.home.data);

  playTrial(first.home.data, { process: { exitCode: 1 } });
  const { page } = await startApp({ home: first.home });
  await page.getByText("Your HQ did not start").waitFor({ timeout: 60_000 });
  await page.getByText("Reason: The HQ stopped before it was ready.").waitFor();

  playTrial(first.home.data, {});
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("button", { name: "Robin", exact: true }).waitFor();
});
