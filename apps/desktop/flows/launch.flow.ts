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

test("the window follows an HQ that goes away and comes back", async () => {
  const { page, home } = await startApp({ settings: AFTER_SETUP });
  const newChat = page.getByRole("button", { name: "New chat with Robin" });
  await page.getByRole("button", { name: "Robin", exact: true }).hover();
  await newChat.click();
  await page.getByRole("img", { name: / · connected$/ }).waitFor();

  playTrial(home.data, { http: [{ route: "*", drop: true }] });
  await page.getByRole("img", { name: "disconnected" }).waitFor();
  await page.getByText("HQ offline — cached conversations are read-only.").waitFor();
  await newChat.waitFor({ state: "detached" });

  playTrial(home.data, {});
  await page.getByRole("img", { name: / · connected$/ }).waitFor();
  await newChat.waitFor({ state: "attached" });
  await page.getByText("HQ offline").waitFor({ state: "detached" });
});
