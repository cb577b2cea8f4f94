import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { createAccountClient } from "../../../tools/cloud/src/testing/account-client.ts";
import { AFTER_SETUP, startApp } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";
import { mainButton } from "./support/controls.ts";
import { signIn } from "./support/first-run.ts";
import { openSettings } from "./support/settings.ts";

const patience = { timeout: 60_000 };

async function startAgent(page: Page, name: string): Promise<void> {
  await page.getByRole("link", { name: "Manage" }).click();
  await page.getByRole("main").getByRole("link", { name: "Create agent" }).click();
  await page.getByLabel("Agent name").fill(name);
}

test("agents are made while the account is silent, and a sign-out without a connection lasts", async () => {
  const cloud = await startTestCloud();
  const env = cloud.applicationEnv;
  await createAccountClient(() => cloud).signUp("ada@example.test");
  const first = await startApp({ settings: AFTER_SETUP, env });
  const { home } = first;
  await openSettings(first.page, "General");
  await first.page.getByRole("link", { name: "Sign in" }).click();
  await signIn(first.page, cloud);
  await first.page.waitForURL(/#\/chat/);
  await first.api.credentialsSet("anthropic-api-key:default", "secret");
  await first.end();

  // Agents are made while it is silent, and a late sign-in takes nothing away.
  const silence = (isSilent: boolean) =>
    cloud.operate("PATCH", "/switches", {
      accountServiceSilent: isSilent,
      controlPlaneSilent: isSilent,
    });
  await silence(true);
  const second = await startApp({ home, env });
  const { page, api } = second;
  await startAgent(page, "Scout");
  // Waiting for the account before each step would take longer.
  await mainButton(page, "Create and open chat").click({ timeout: 20_000 });
  await page.waitForURL(/#\/chat\?.*conversationId/, { timeout: 20_000 });

  await startAgent(page, "Juno");
  await silence(false);
  await expect.poll(async () => (await api.controlPlaneStatus()).signedIn, patience).toBe(true);
  expect(await page.getByLabel("Agent name").inputValue()).toBe("Juno");
  // Whoever leaves at once has asked for the agent all the same.
  await mainButton(page, "Create and open chat").click();
  await page.getByRole("link", { name: "Settings", exact: true }).click();
  const names = async () => (await api.agentsList()).map(({ name }) => name);
  await expect.poll(names, patience).toEqual(expect.arrayContaining(["Scout", "Juno"]));

  // A sign-out lasts, though the application is killed right after it.
  const reachable = (isReachable: boolean) =>
    cloud.operate("PATCH", "/switches", { accountServiceUnreachable: !isReachable });
  const signOutOffline = async () => {
    await openSettings(page, "General");
    await reachable(false);
    await mainButton(page, "Sign out").click();
    await page.getByText("Not signed in").waitFor();
  };
  await signOutOffline();
  await reachable(true);
  await page.getByRole("link", { name: "Sign in" }).first().click();
  await signIn(page, cloud);
  await page.waitForURL(/#\/chat/);

  await signOutOffline();
  await second.end();
  await reachable(true);
  const third = await startApp({ home, env });
  await openSettings(third.page, "General");
  await third.page.getByText("Not signed in").waitFor();
  expect((await third.api.controlPlaneStatus()).signedIn).toBe(false);
});
