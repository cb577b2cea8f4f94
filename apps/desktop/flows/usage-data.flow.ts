import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createAccountClient } from "../../../tools/cloud/src/testing/account-client.ts";
import type { Usage } from "../../../tools/cloud/src/usage-data.ts";
import { errorSpoolPath } from "../src/main/analytics/errors/error-spool.ts";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";
import { mainButton } from "./support/controls.ts";
import { signIn } from "./support/first-run.ts";
import { crashOnSignal } from "./support/main-process-preload.ts";
import { openSettings } from "./support/settings.ts";

const CRASH =
  "no access to /home/ada/apps/merger/plan.txt for ada@example.test at " +
  "https://intranet.acme.com/x?y=1 with Bearer abc.def";

/** A full queue leaves at once. */
async function fillQueue({ api }: RunningApp): Promise<void> {
  for (let count = 0; count < 20; count++) await api.analyticsTrack("turn_stopped");
}

test("usage data and errors arrive without what is the user's, until the user refuses", async () => {
  const cloud = await startTestCloud();
  await createAccountClient(() => cloud).signUp("ada@example.test");
  await cloud.operate("PUT", "/flags", { tasks: true });
  const batches = async () =>
    ((await (await cloud.operate("GET", "/usage")).json()) as Usage).batches;
  const arrived = async (name: string) =>
    (await batches()).flatMap(({ events }) => events).filter(({ event }) => event === name);
  const env = { ...cloud.applicationEnv, ...crashOnSignal(CRASH) };

  // A fresh sign-in.
  const first = await startApp({ env, settings: AFTER_SETUP });
  const { home } = first;
  await openSettings(first.page, "General");
  await first.page.getByRole("link", { name: "Sign in" }).click();
  await signIn(first.page, cloud);
  await expect.poll(batches).toHaveLength(1);
  expect((await batches())[0]).toMatchObject({ platform: "desktop", channel: "dev" });
  expect(await arrived("app_opened")).toHaveLength(1);
  expect(await arrived("signed_in")).toHaveLength(1);
  expect(await first.api.analyticsFlags()).toEqual({ tasks: true });

  // A screen fails.
  await first.page.evaluate(`
    const working = window.ResizeObserver;
    window.ResizeObserver = function () {
      window.ResizeObserver = working;
      throw new Error("secret text");
    };`);
  await mainButton(first.page, /^Robin/).click();
  await first.page.getByText("This part stopped working.").waitFor();
  await fillQueue(first);
  await expect.poll(() => arrived("app_error")).toHaveLength(1);
  expect((await arrived("app_error"))[0]?.properties).toMatchObject({
    surface: "desktop_renderer",
    error_type: "Error",
    frames: expect.arrayContaining([expect.objectContaining({ in_app: true })]),
  });

  // The main process crashes, and the next start tells of it.
  const spool = errorSpoolPath(join(home.data, "shell"));
  process.kill((await first.control.mainProcess()).pid, "SIGUSR2");
  await expect.poll(() => existsSync(spool)).toBe(true);
  await first.control.exit(1);
  await first.exited;
  const second = await startApp({ env, home });
  await expect.poll(() => arrived("app_error")).toHaveLength(2);
  expect((await arrived("app_error"))[1]?.properties).toMatchObject({
    kind: "uncaught_exception",
    surface: "desktop_main",
    error_type: "RangeError",
    message: "no access to <path> for <email> at <url> with Bearer <secret>",
  });
  await expect.poll(() => existsSync(spool)).toBe(false);
  expect(JSON.stringify(await batches())).not.toMatch(/secret text|merger|acme|orvanta-flow/);

  // The user refuses.
  await openSettings(second.page, "General");
  const share = second.page.getByRole("checkbox", { name: "Share usage data" });
  await share.uncheck();
  await expect.poll(() => share.isEnabled()).toBe(true);
  const before = await batches();
  await fillQueue(second);

  // That holds when the refusal can't be read any more.
  await cloud.operate("PATCH", "/switches", { usagePreferenceFails: true });
  await openSettings(second.page, "Chat");
  await openSettings(second.page, "General");
  await second.page.getByText("Could not load this setting.").waitFor();
  await fillQueue(second);
  // A sign-out waits for the queue.
  await second.page.getByRole("button", { name: "Sign out" }).click();
  await second.page.getByText("Not signed in").waitFor();
  expect(await batches()).toEqual(before);
});
