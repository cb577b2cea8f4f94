import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AFTER_SETUP, newHome, type RunningApp, startApp } from "./support/app.ts";
import { conversation, send } from "./support/chat.ts";
import { startTestCloud } from "./support/cloud.ts";
import { closeUntilAsked, mainButton } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { hurriedMinutes } from "./support/main-process-preload.ts";

const trayItems = async ({ control }: RunningApp) =>
  (await control.tray())?.menu.map(({ label }) => label);

async function answer({ control }: RunningApp, message: string, button: string): Promise<void> {
  await expect.poll(control.boxes).toMatchObject([{ message }]);
  await control.answerBox(button);
}

test("a package finds an update, refuses a spoilt one, and installs when nobody is at work", async () => {
  const cloud = await startTestCloud();
  const home = await newHome();
  const program = join(home.folder, "orvanta.AppImage");
  const app = await startApp({
    home,
    settings: AFTER_SETUP,
    packaged: true,
    updateFeed: `${cloud.accountUrl}/updates/`,
    env: {
      ...cloud.applicationEnv,
      ...hurriedMinutes,
      APPIMAGE: program,
      XDG_CACHE_HOME: home.folder,
    },
  });
  const { page, api, control } = app;
  await mainButton(page, /^Robin/).click();
  await conversation(app).waitFor();
  const outdated = { error: "Version 2.1 or newer is required", code: "provider" } as const;
  playTrial(home.data, {
    scenarios: {
      Hello: [{ fail: { ...outdated, retryable: false } }],
      Work: [{ say: "At work." }, { waitMs: 600_000 }],
    },
  });
  await send(app, "Hello");
  const check = conversation(app).getByRole("button", { name: "Check for updates" });
  await check.click();
  await page.getByText("orvanta is up to date").waitFor();

  await cloud.operate("PUT", "/release", { version: "8.0.0", wrongChecksum: true });
  await check.click();
  await page.getByText("The download of orvanta 8.0.0 did not finish.").waitFor();
  expect(app.output()).toMatch(/Auto-update failed: sha512 checksum mismatch/);
  expect(await api.updateRestart()).toBe(false);

  await cloud.operate("PUT", "/release", { version: "9.0.0" });
  await check.click();
  await page.getByText("orvanta 9.0.0 is ready.").waitFor();
  expect(await trayItems(app)).toContain("Restart to update");

  // The program to replace is missing, so the install fails; a close asks again, as before.
  await conversation(app).getByRole("button", { name: "Restart to update" }).click();
  await answer(app, "Restart to update?", "Restart to update");
  await answer(app, "orvanta could not install the update", "OK");
  await closeUntilAsked(app);
  await page.keyboard.press("Escape");

  writeFileSync(program, "the old version");
  await send(app, "Work");
  await conversation(app).getByText("At work.").waitFor();
  const hqs = runningHqs(home.data);
  const looks = () => hqRequests(home.data, "GET /runtime/status").length;
  const looksBefore = looks();
  await control.setIdleTime(600);
  await expect.poll(looks).toBeGreaterThan(looksBefore + 5);
  expect(readFileSync(program, "utf8")).toBe("the old version");

  await page.getByRole("button", { name: "Cancel response" }).click();
  expect(await app.exited).toBe(0);
  expect(readFileSync(program, "utf8")).toContain("orvanta 9.0.0");
  expect(runningHqs(home.data)).toEqual(hqs);
  expect(app.output()).not.toContain("unhandled promise rejection");
});

test("a played download is installed from the tray after a question, and the HQ is updated once nobody is there", async () => {
  const app = await startApp({
    settings: AFTER_SETUP,
    env: { ORVANTA_TEST_UPDATE_DOWNLOADED: "1.2.3-rc.1" },
  });
  await app.page.getByText("orvanta 1.2.3-rc.1 is ready.").waitFor();
  await mainButton(app.page, /^Robin/).waitFor();
  expect(await app.api.updateCheck()).toEqual({ state: "failed" });

  await app.page.getByRole("button", { name: "Restart to update" }).click();
  await answer(app, "Restart to update?", "Cancel");
  await app.control.clickTrayItem("Restart to update");
  await answer(app, "Restart to update?", "Restart to update");
  expect(await app.exited).toBe(0);
  expect(readFileSync(join(app.home.data, "shell/test-update-install.log"), "utf8")).toMatch(
    /^install 1\.2\.3-rc\.1 \d{4}-[\d-]+T[\d:.]+Z\n$/,
  );

  // Its agents are at work as the new version starts.
  const { home } = app;
  const isOlder = { route: "GET /health", change: { version: "0.0.9" } };
  const execution = { activeCanonicalTurns: 1, activeLegacyTurns: 0 };
  playTrial(home.data, {
    http: [isOlder, { route: "GET /runtime/status", change: { execution } }],
  });
  const hqs = runningHqs(home.data);
  const { page, control } = await startApp({ home, env: hurriedMinutes });
  await mainButton(page, /^Robin/).waitFor();
  await control.setIdleTime(600);
  expect(runningHqs(home.data)).toEqual(hqs);
  playTrial(home.data, {});
  await expect.poll(control.notifications).toMatchObject([{ title: "orvanta HQ updated" }]);
  expect(runningHqs(home.data)).not.toEqual(hqs);
});
