import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApp } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";
import { accountWithHqAndPhone, nameHq, signIn, signUp, skipPhone } from "./support/first-run.ts";
import { hqRequests } from "./support/hq-requests.ts";

const patience = { timeout: 60_000 };

test("from an empty home to the first answer; the next start asks nothing", async () => {
  const cloud = await startTestCloud();
  const first = await startApp({ env: cloud.applicationEnv });
  const { page, home } = first;
  await signUp(page, cloud);
  await nameHq(page, "Attic Mac");
  await skipPhone(page);
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await expect.poll(focused).toBe("Connect an AI provider");
  await page.getByRole("button", { name: "Continue with Anthropic" }).click();
  await expect.poll(focused).toBe("Connect to Anthropic");
  await page.getByLabel("API key").fill("sk-ant-secret");
  await page.getByRole("button", { name: "Sign in with Claude" }).click();
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await page.getByLabel("API key").inputValue()).toBe("sk-ant-secret");
  await page.getByLabel("API key").press("Enter");
  await page.getByRole("heading", { name: "You are all set" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Provider key added").waitFor();
  await page.keyboard.type("Ada's helper");
  await page.getByRole("button", { name: "Create and open chat" }).click();
  await page.getByRole("textbox", { name: "Message" }).fill("Hello");
  await page.keyboard.press("Enter");
  await page.getByText("You wrote: “Hello”.").waitFor();

  const tools = `read ls find grep write edit bash web_search web_fetch browser create_skill
    install_skill remove_skill mcp mcp_add_server mcp_list_servers mcp_remove_server`.split(/\s+/);
  expect(hqRequests(home.data, "POST /agents").map(({ body }) => body)).toEqual([
    { name: "Ada's helper", model: "anthropic/claude-opus-4.5", systemPrompt: "", tools },
  ]);
  expect(hqRequests(home.data, "POST /conversations")).toHaveLength(1);

  const settings = JSON.parse(await readFile(join(home.data, "settings.json"), "utf8"));
  expect(settings).toMatchObject({
    accountEmail: "ada@example.test",
    setupCompletedAt: expect.any(String),
  });
  expect(await first.api.hqLabel()).toBe("Attic Mac");

  await first.end();
  // Whose HQ this is depends on its registration, whatever else it was once called.
  const renamed = { ...settings, hqId: randomUUID() };
  const second = await startApp({ home, settings: renamed, env: cloud.applicationEnv });
  await second.page.getByRole("navigation", { name: "Main" }).waitFor();
  // The page doesn't wait for the account.
  const account = () => second.api.controlPlaneStatus();
  await expect.poll(account).toMatchObject({ signedIn: true, enrolled: true });
  // Whom the service sends to sign in again, but who is signed in, is back at once.
  await second.page.evaluate("location.hash = '/account'");
  await second.page.waitForURL(/#\/chat/);
});

test("a set-up goes on past another program on the HQ's port and where it was interrupted, and can be finished later", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => other.once("listening", resolve));
  const { port } = other.address() as AddressInfo;
  const { applicationEnv, ...cloud } = await startTestCloud();
  const env = { ...applicationEnv, KM_GATEWAY_CHANNEL_PORT: String(port) };
  const interrupted = await startApp({ env });
  await signUp(interrupted.page, cloud);
  await interrupted.page.getByRole("heading", { name: "Your HQ did not start" }).waitFor();
  expect(await interrupted.page.getByRole("alert").textContent()).toBe(
    `Reason: Another program uses port ${port} on this Mac.`,
  );
  await new Promise((resolve) => other.close(resolve));
  await interrupted.page.getByRole("button", { name: "Try again" }).click();
  await interrupted.page.getByRole("heading", { name: "Your HQ is ready" }).waitFor(patience);

  // The account hears of the name when it can be reached again.
  await cloud.operate("PATCH", "/switches", { controlPlaneSilent: true });
  await nameHq(interrupted.page, "Attic Mac");
  await interrupted.end();
  await cloud.operate("PATCH", "/switches", { controlPlaneSilent: false });

  const network = (isAway: boolean) =>
    cloud.operate("PATCH", "/switches", { accountServiceUnreachable: isAway });
  await network(true);
  const { page, api, home } = await startApp({ home: interrupted.home, env });
  await page.getByText("orvanta cannot reach your account now.").waitFor();
  await network(false);
  await skipPhone(page);
  await page.getByRole("button", { name: "Do this later" }).click();
  await page.getByText("Not connected").waitFor();
  await expect
    .poll(() => readFile(join(home.data, "settings.json"), "utf8"))
    .toContain("setupCompletedAt");
  await expect
    .poll(() => api.hqAccountGateways(), patience)
    .toMatchObject([{ displayName: "Attic Mac", thisMac: true }]);
});

test("another computer joins the account when its phone allows it", async () => {
  const cloud = await startTestCloud();
  await accountWithHqAndPhone(cloud);

  const { page } = await startApp({ env: cloud.applicationEnv });
  await signIn(page, cloud);
  await page.getByRole("heading", { name: "Your account already has an HQ" }).waitFor();
  await page.getByRole("button", { name: "Set up a new HQ on this Mac" }).click();
  await page.getByAltText("Approval QR code for your trusted phone").waitFor();
  const { approvals } = await (await cloud.operate("GET", "")).json();
  await cloud.operate("POST", `/approvals/${approvals[0].id}`, { decision: "approved" });
  await page.getByRole("heading", { name: "Your HQ is ready" }).waitFor();
});
