import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { createAccountClient } from "../../../tools/cloud/src/testing/account-client.ts";
import { createControlPlaneClient } from "../src/main/account/control-plane-client.ts";
import { AFTER_SETUP, startApp } from "./support/app.ts";
import { endOfReply, openChat, send } from "./support/chat.ts";
import { startTestCloud } from "./support/cloud.ts";
import { button, card, mainButton } from "./support/controls.ts";
import { signIn } from "./support/first-run.ts";
import { NOTICED_MS } from "./support/hand.ts";
import { isOurs, NAMES, robin, testLists, walkOver } from "./support/lists.ts";
import { openSettings } from "./support/settings.ts";

testLists("the settings", {
  "connected accounts": {
    fill: async (app) => {
      for (const what of ["/held-send", "/account-trouble"]) {
        await send(app, what);
        await endOfReply(app);
      }
    },
    open: ({ page }) => openSettings(page, "Connectors (MCP)"),
    controls: (page) => mainButton(page, /^Remove: /),
    yes: (page) => button(page.getByRole("group", { name: /^Remove / }), "Remove"),
    held: async ({ api }) =>
      ((await api.connectedAccountsGet())?.accounts ?? [])
        .filter(({ allowed }) => allowed.includes("remove"))
        .map(({ label }) => label),
  },
  "a new connector's variables": {
    fill: async () => {},
    open: async ({ page }) => {
      await openSettings(page, "Connectors (MCP)");
      await button(page, "Add Connector").click();
      for (const [at, name] of NAMES.entries()) {
        await button(page, "+ Add variable").click();
        await page.getByPlaceholder("KEY").nth(at).fill(name);
      }
    },
    controls: (page) => button(page, /^Remove variable/),
    held: ({ page }) =>
      page
        .getByPlaceholder("KEY")
        .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value)),
    close: ({ page }) => page.keyboard.press("Escape"),
  },
  "URL patterns": {
    fill: ({ api }) => api.mcpSetAllowlist(NAMES.map((name) => `https://${name}.example/*`)),
    open: async ({ page }) => {
      await openSettings(page, "Connectors (MCP)");
      await mainButton(page, "URL Allowlist").click();
    },
    controls: (page) => mainButton(page, /^Remove https:/),
    held: ({ api }) => api.mcpGetAllowlist(),
  },
  connectors: {
    fill: async ({ api }) => {
      for (const name of NAMES) {
        await api.mcpAddConnector({ name, transport: { type: "stdio", command: name } });
      }
    },
    open: ({ page }) => openSettings(page, "Connectors (MCP)"),
    controls: (page) => mainButton(page, "Remove"),
    held: async ({ api }) => (await api.mcpListConnectors()).map(({ name }) => name),
  },
  "switches of plugins": {
    fill: async ({ api }) => {
      for (const name of NAMES) await api.plugins.install({ source: `git:crew/${name}` });
    },
    open: ({ page }) => openSettings(page, "Plugins"),
    controls: (page) => mainButton(page, /^(Disable|Enable)$/),
    switches: true,
    held: async ({ api }) =>
      (await api.plugins.list())
        .filter(({ enabled, name }) => enabled && isOurs(name))
        .map(({ name }) => name),
  },
  plugins: {
    fill: async ({ api }) => {
      for (const name of NAMES) await api.plugins.install({ source: `git:crew/${name}` });
    },
    open: ({ page }) => openSettings(page, "Plugins"),
    controls: (page) => mainButton(page, "Remove"),
    yes: (page) => button(page.getByRole("dialog"), "Remove"),
    held: async ({ api }) => (await api.plugins.list()).map(({ name }) => name).filter(isOurs),
  },
  "fallback models": {
    fill: ({ api }) => api.settingsSet({ defaultModel: "x/a0", defaultFallbackModels: NAMES }),
    open: ({ page }) => openSettings(page, "Agent defaults"),
    controls: (page) => mainButton(page, "Remove fallback"),
    held: async ({ api }) => (await api.settingsGet()).defaultFallbackModels ?? [],
  },
  "a provider's keys": {
    fill: async ({ api }) => {
      for (const name of NAMES) await api.credentialsSet(`openai-api-key:${name}`, "key");
    },
    open: ({ page }) => openSettings(page, "AI Providers"),
    controls: (page) => mainButton(page, /^Remove key a\d/),
    yes: (page) => mainButton(page, "Yes, remove"),
    held: async ({ api }) =>
      (await api.credentialsList()).filter((key) => key.startsWith("openai")),
  },
  "blocked senders": {
    fill: ({ api }) =>
      api.channelsCreate({
        name: "bot",
        adapter: "telegram",
        token: "1:a",
        globalDenyList: NAMES,
        routing: [],
      }),
    open: ({ page }) => page.evaluate(() => location.assign("#/settings/messaging-apps/bot")),
    controls: (page) => mainButton(page, /^Unblock /),
    held: async ({ api }) => (await api.channelsGet("bot")).globalDenyList ?? [],
  },
  "rules of who may write": {
    fill: async (app) =>
      app.api.channelsCreate({
        name: "crew",
        adapter: "telegram",
        token: "2:b",
        routing: await Promise.all(
          NAMES.map(async (name) => ({
            agentId: await robin(app),
            condition: { type: "sender" as const, ids: [name] },
            allowList: [name],
            denyList: [],
          })),
        ),
      }),
    open: ({ page }) => page.evaluate(() => location.assign("#/settings/messaging-apps/crew")),
    controls: (page) => mainButton(page, /^Remove rule /),
    held: async ({ api }) =>
      (await api.channelsGet("crew")).routing.map(({ allowList }) => allowList[0] ?? ""),
  },
  agents: {
    fill: async ({ api }) => {
      for (const name of NAMES)
        await api.agentsCreate({ name, model: "", systemPrompt: "", tools: [] });
    },
    open: ({ page }) => page.getByRole("link", { name: "Manage" }).click(),
    controls: (page) => mainButton(page, /^Remove a\d$/),
    yes: (page) => button(page.getByRole("dialog"), "Remove"),
    held: async ({ api }) => (await api.agentsList()).map(({ name }) => name).filter(isOurs),
  },
});

test("among paired devices and the account's other HQs a second press takes no other entry with it", async () => {
  const cloud = await startTestCloud();
  const account = await createAccountClient(() => cloud).signUp("ada@example.test");
  const app = await startApp({ settings: AFTER_SETUP, env: cloud.applicationEnv });
  const { page, api } = app;
  await openSettings(page, "General");
  await page.getByRole("link", { name: "Sign in" }).click();
  await signIn(page, cloud);
  await page.waitForURL(/#\/chat/);
  await openSettings(page, "General");
  await button(page, "Set up remote access").click();
  await button(page, "Copy HQ id").waitFor({ timeout: 40_000 });
  for (const _ of NAMES) await api.pairingGetInfo();
  await walkOver(app, "paired devices", {
    open: () => openSettings(page, "Devices"),
    controls: () => mainButton(page, /^Revoke /),
    held: async () => (await api.devicesList()).map(({ id }) => id),
  });

  // More HQs need the yes of a trusted phone.
  await cloud.operate("POST", "/signers", { email: "ada@example.test" });
  const controlPlane = createControlPlaneClient(cloud.controlPlaneUrl, async () => account.bearer);
  const register = (gatewayId: string) =>
    controlPlane.createGateway({ gatewayId, publicKey: "key", displayName: gatewayId });
  for (const name of NAMES) {
    await register(name);
    const { approvals } = await (await cloud.operate("GET", "")).json();
    await cloud.operate("POST", `/approvals/${approvals[0].id}`, { decision: "approved" });
    await register(name);
  }
  const { hqId } = await api.gatewayGetHqVersion();
  await walkOver(app, "other HQs", {
    open: () => openSettings(page, "General"),
    controls: () => mainButton(page, "Remove from account"),
    box: "Remove from account",
    held: async () =>
      ((await api.hqAccountGateways()) ?? [])
        .filter(({ status, gatewayId }) => status === "active" && gatewayId !== hqId)
        .map(({ gatewayId }) => gatewayId),
  });
});

test("a sign-in waits for whoever comes back to it", async () => {
  const app = await openChat(50);
  const { page } = app;
  await openSettings(page, "AI Providers");
  await button(card(page, "Anthropic"), "Add Claude Login Key").click();
  await button(page, "Sign in with Claude").click();
  const code = page.getByLabel("Code from Claude");
  await code.waitFor();
  await page.mouse.click(10, 400);
  await sleep(NOTICED_MS);
  expect(await code.isVisible()).toBe(true);
  await page.keyboard.press("Escape");
  await code.waitFor({ state: "detached" });
});
