import { expect, test } from "vitest";
import { homeWithHq, startApp } from "./support/app.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrialIn } from "./support/hq-trial.ts";
import { reloaded, shared } from "./support/shared.ts";

const openFirstStart = shared(startApp, reloaded);

test("a first start waits for the wizard: no HQ, no keychain", async () => {
  const { api, home, output } = await openFirstStart();
  expect(await api.setupStatus()).toEqual({ state: "needs-setup" });
  await expect.poll(output).toContain("[km] first-run detected (not configured)");
  expect(await api.logsRead("km")).toContain("INFO [km] first-run detected");
  expect(runningHqs(home.data)).toEqual([]);
});

test("a new computer begins with the set-up", async () => {
  const { page } = await openFirstStart();
  await page.getByText("Step 1 of 4").waitFor();
  expect(await page.getByRole("navigation", { name: "Main" }).count()).toBe(0);
});

test("an HQ that does not start says why, and is started again", async () => {
  const { home, hqFolder } = await homeWithHq();
  playTrialIn(hqFolder, { process: { exitCode: 1 } });
  const { page } = await startApp({ home });
  await page.getByText("Your HQ did not start").waitFor({ timeout: 60_000 });
  await page.getByText("Reason: The HQ stopped before it was ready.").waitFor();

  await page.getByRole("button", { name: "Try again" }).press("Enter");
  await page.locator("[aria-busy]").waitFor({ state: "detached" });
  playTrialIn(hqFolder, {});
  await page.locator("button:focus").press("Enter");
  await page.getByRole("button", { name: "Robin", exact: true }).waitFor();
});
