import { globSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { keychainProcess, lockKeychain } from "../../../tools/system/keyring-session.ts";
import { homeWithHq, newHome, type RunningApp, startApp, startedAnew } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";
import { button, mainButton } from "./support/controls.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { playTrial } from "./support/hq-trial.ts";

const NO_NETWORK = "We could not reach orvanta. Check your connection, then try again.";
const alertOf = (page: Page) => page.getByRole("alert").textContent();

test("a data folder that can't be used is named; one can leave, or start anew", async () => {
  const home = await newHome();
  const obstacle = join(home.data, "settings.json");
  await mkdir(obstacle);

  const quit = await startApp({ home });
  expect(await alertOf(quit.page)).toMatch(
    /^Reason: orvanta cannot prepare its HQ folder.*settings.json/,
  );
  await quit.page.getByRole("button", { name: "Show the log" }).click();
  await expect.poll(() => quit.control.opened()).toHaveLength(1);
  // Each time the application may be gone before the click is reported.
  await quit.page
    .getByRole("button", { name: "Quit" })
    .click()
    .catch(() => {});
  expect(await quit.exited).toBe(0);

  const closed = await startApp({ home });
  await closed.control.closeWindow().catch(() => {});
  expect(await closed.exited).toBe(0);
  expect(globSync(join(home.data, "orvanta/*/hq.json"))).toEqual([]);

  const retried = await startApp({ home });
  await alertOf(retried.page);
  await rm(obstacle, { recursive: true });
  await retried.page
    .getByRole("button", { name: "Try again" })
    .click()
    .catch(() => {});
  const { page } = await startedAnew(retried);
  await page.getByText("Step 1 of 4").waitFor();
});

test("an HQ whose folder is away is asked for, and one whose update failed is restarted", async () => {
  const { home, hqFolder: folder } = await homeWithHq();
  await rename(folder, `${folder}-away`);
  // Whoever looks for it in the settings makes an empty one.
  await mkdir(folder);

  const first = await startApp({ home });
  expect(await alertOf(first.page)).toContain(`Put it back at ${folder}`);
  // Nothing takes its place.
  await button(first.page, "Reset HQ…").waitFor();
  await rm(folder, { recursive: true });
  await rename(`${folder}-away`, folder);
  await button(first.page, "Try again").click();
  await mainButton(first.page, /^Robin/).waitFor();

  playTrial(home.data, { http: [{ route: "GET /health", change: { version: "0.0.9" } }] });
  await first.end();
  const { page } = await startApp({ home });
  // The page may ask before the first try has ended, or after it.
  expect(await alertOf(page)).toMatch(/expected software version\.$|Restart HQ to try again\.$/);
  await button(page, "Try again").click();
  await mainButton(page, /^Robin/).waitFor();
});

test("a frozen keychain leaves the application alive, and gets a sentence", async () => {
  const cloud = await startTestCloud();
  const { page, api, home } = await startApp({ env: cloud.applicationEnv });
  const keychain = keychainProcess(home.sessionBus);
  let isThawed = false;
  process.kill(keychain, "SIGSTOP");
  const thaw = () => void process.kill(keychain, "SIGCONT");
  onTestFinished(() => (isThawed ? undefined : thaw()));
  await signUp(page, cloud);

  let longestAnswer = 0;
  const failure = page.getByRole("alert");
  await vi.waitUntil(
    async () => {
      const asked = performance.now();
      await api.getVersion();
      longestAnswer = Math.max(longestAnswer, performance.now() - asked);
      return failure.isVisible();
    },
    { timeout: 60_000, interval: 250 },
  );
  expect(longestAnswer).toBeLessThan(4000);
  expect(await alertOf(page)).toBe("Reason: Your Mac did not answer the keychain request.");

  thaw();
  isThawed = true;
  // The keychain may break down over the calls that it missed; then another one takes its place.
  const tryAgain = page.getByRole("button", { name: "Try again" });
  const ready = page.getByRole("heading", { name: "Your HQ is ready" });
  await vi.waitUntil(
    async () => {
      if (await tryAgain.isVisible()) await tryAgain.click();
      return ready.isVisible();
    },
    { timeout: 40_000, interval: 500 },
  );
  await nameHq(page, "Attic Mac");
  await skipPhone(page);
});

test("no damaged token file, missing network or locked keychain keeps a user signed out", async () => {
  const cloud = await startTestCloud();
  const env = cloud.applicationEnv;
  const home = await newHome();
  await mkdir(join(home.data, "shell"));
  await writeFile(join(home.data, "shell/clerk-tokens.json"), "");
  const setReachable = (reachable: boolean) =>
    cloud.operate("PATCH", "/switches", { accountServiceUnreachable: !reachable });
  const unlockAndRetry = async ({ page, api }: RunningApp) => {
    expect(await alertOf(page)).toMatch(/The keychain is locked/);
    // One that ends while it asks to be unlocked never answers. This call is answered after all others.
    await api.controlPlaneStatus().catch(() => undefined);
    process.kill(keychainProcess(home.sessionBus), "SIGKILL");
    await page.getByRole("button", { name: "Try again" }).click();
  };

  lockKeychain(home.sessionBus);
  await setReachable(false);
  const first = await startApp({ home, env });
  const { page } = first;
  expect(await page.evaluate(() => navigator.webdriver)).toBe(false);
  await page.getByLabel("Email address").fill("ada@example.test");
  await page.keyboard.press("Enter");
  expect(await alertOf(page)).toBe(NO_NETWORK);

  await setReachable(true);
  await page.getByLabel("Email address").press("Enter");
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
  await page.context().setOffline(true);
  await page.getByRole("button", { name: "Send the code again" }).click();
  expect(await alertOf(page)).toBe(NO_NETWORK);
  await page.context().setOffline(false);
  await page.getByLabel("Digit 1").click();
  await page.keyboard.type(await cloud.mailedCode());

  await page.getByLabel("Password", { exact: true }).fill("long enough");
  await page.context().setOffline(true);
  await page.keyboard.press("Enter");
  expect(await alertOf(page)).toBe(NO_NETWORK);
  await page.context().setOffline(false);
  await page.getByLabel("Password", { exact: true }).press("Enter");
  await unlockAndRetry(first);
  await nameHq(page, "Attic Mac");
  await first.api.setupCompleteLater();
  await first.end();

  lockKeychain(home.sessionBus);
  const second = await startApp({ home, env });
  await unlockAndRetry(second);
  await expect.poll(async () => (await second.api.controlPlaneStatus()).signedIn).toBe(true);
});
