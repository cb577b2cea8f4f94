import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { AFTER_SETUP, homeWithHq, startApp, startedAnew } from "./support/app.ts";
import { conversation, endOfReply, send } from "./support/chat.ts";
import { button, card } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial, playTrialIn } from "./support/hq-trial.ts";
import { relayEnv as env, startRemoteHq } from "./support/remote-hq.ts";
import { openSettings } from "./support/settings.ts";

const patience = { timeout: 60_000 };

const inUse = (page: Page, name: string) =>
  card(page, "HQ connection").getByText(`${name} - healthy`).waitFor(patience);

test("an HQ elsewhere stays in use until another is ready, and gives way to a new one", async () => {
  const ada = await startRemoteHq("Ada");
  const log = () => readFileSync(join(ada.dataDir, "requests.jsonl"), "utf8");
  const { home, hqFolder } = await homeWithHq();
  playTrialIn(hqFolder, { process: { exitCode: 1 } });

  // Where this computer's HQ doesn't start, one elsewhere can still be chosen.
  const app = await startApp({ home, env });
  const { page, api, control } = app;
  await button(page, "Edit HQ connection").click(patience);
  await button(page, /^Connect existing HQ/).click();
  for (const [label, text] of Object.entries(ada.fields)) {
    await page.getByLabel(label, { exact: true }).fill(text);
  }
  await button(page, "Test connection").click();
  await page.getByText("Connection looks good").waitFor();
  await button(page, "Use this HQ").click();
  await button(page, "Ada").waitFor(patience);

  await openSettings(page, "General");
  await inUse(page, "Ada's place");
  const connection = card(page, "HQ connection");
  await button(connection, "Use this computer").click();
  await connection.getByRole("alert").waitFor(patience);
  await inUse(page, "Ada's place");

  // Taken back while the HQ of this computer was starting: it is not to run for nothing.
  playTrialIn(hqFolder, { process: { startDelayMs: 2000 } });
  await button(connection, "Change HQ").click();
  await button(connection, "Use this computer Local HQ").click();
  await button(connection, "Cancel").click();
  await expect.poll(() => api.hqOthersRunning(), patience).toHaveLength(1);
  await expect.poll(() => runningHqs(home.data), patience).toEqual([]);

  // A slow line, for two polls of its health.
  playTrialIn(ada.dataDir, { speed: 20, http: [{ route: "GET /health", delayMs: 2600 }] });
  const connectors = () => log().split("/runtime/mcp/servers").length;
  const before = connectors();
  // The poll asks for them once the HQ has answered.
  await expect.poll(connectors, patience).toBeGreaterThan(before + 1);
  expect(await api.gatewayGetStatus()).toBe("healthy");

  // Away when the computer wakes up, and back later.
  playTrialIn(ada.dataDir, { speed: 20, http: [{ route: "*", drop: true }] });
  await control.power("suspend");
  await control.power("resume");
  await expect.poll(() => api.gatewayGetStatus(), patience).toBe("unhealthy");
  playTrialIn(ada.dataDir, { speed: 20 });
  await inUse(page, "Ada's place");
  await button(page, "Ada").hover();
  await button(page, /^New chat with Ada/).click();
  await conversation(app).waitFor();
  await send(app, "Hello Ada");
  await endOfReply(app);

  await openSettings(page, "General");
  await button(page, "Reset HQ…").click();
  const detail = expect.stringContaining("disconnects from the remote HQ");
  await expect.poll(control.boxes).toMatchObject([{ detail }]);
  await control.answerBox("Reset HQ");
  const next = await startedAnew(app);
  expect(await next.api.setupStatus()).toEqual({ state: "needs-setup" });
  expect(await next.api.gatewayConnectionGet()).toMatchObject({ profile: { mode: "local" } });
  await next.api.credentialsSet("anthropic-api-key:default", "secret");
  expect(await next.api.credentialsList()).toEqual(["anthropic-api-key:default"]);
  expect(log()).not.toContain("anthropic");
});

test("an HQ that was left works on until it is told to stop, or crashes", async () => {
  const ada = await startRemoteHq("Ada");
  const { page, api, control, home } = await startApp({ settings: AFTER_SETUP, env });
  await button(page, "Robin").first().waitFor();
  const [robin] = await api.agentsList();
  await api.routineCreate(robin?.id ?? "", {
    title: "Brief",
    instructions: "Look around.",
    schedule: { kind: "interval", everyMinutes: 60 },
    destination: "new_chat_each_run",
    notify: "always",
  });
  const change = async () => {
    await openSettings(page, "General");
    await button(page, "Change HQ").click();
  };
  await change();
  await button(page, /^Connect existing HQ/).click();
  for (const [label, text] of Object.entries(ada.fields)) {
    await page.getByLabel(label, { exact: true }).fill(text);
  }
  await button(page, "Test connection").click();
  await button(page, "Use this HQ").click();
  await inUse(page, "Ada's place");

  const left = page.getByRole("status").filter({ hasText: "is still running in the background" });
  await left.waitFor();
  playTrial(home.data, { speed: 50, clockAheadMs: 3_660_000 });
  await button(left, "Keep it running").click();
  await left.waitFor({ state: "detached" });
  await button(card(page, "HQ connection"), "Use this computer").click();
  await inUse(page, "This computer");
  const titles = async () => (await api.chatListConversations()).items.map(({ title }) => title);
  await expect.poll(titles, patience).toEqual([expect.stringMatching(/^Brief/)]);

  await change();
  await button(page, /^Ada's place/).click();
  await left.waitFor();
  await button(left, "Stop it").click();
  await left.waitFor({ state: "detached" });
  expect(runningHqs(home.data)).toEqual([]);
  await expect.poll(() => page.getByText("also runs on this computer").count()).toBe(0);

  await button(card(page, "HQ connection"), "Use this computer").click();
  await inUse(page, "This computer");
  await change();
  await button(page, /^Ada's place/).click();
  await left.waitFor();
  for (const pid of runningHqs(home.data)) process.kill(pid, "SIGKILL");
  await left.waitFor({ state: "detached" });
  await control.clickTrayItem("Quit orvanta…");
  await expect.poll(control.boxes).toMatchObject([{ buttons: ["Cancel", "Quit"] }]);
});
