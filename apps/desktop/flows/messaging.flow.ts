import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { button, card, focusReaches, hasFocus, mainButton } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { openSettings } from "./support/settings.ts";
import { sharedApp } from "./support/shared.ts";

const WRITES = /^(POST|PUT|DELETE) \/(credentials|channels)/;

async function press(page: Page, ...names: string[]) {
  for (const name of names) await mainButton(page, name).click();
}

/** By keyboard alone, from where the focus is: whoever loses it has to start from the sidebar. */
async function tabTo(page: Page, ...names: string[]) {
  for (const name of names) {
    const control = mainButton(page, name);
    await control.waitFor();
    for (let stops = 0; stops < 12 && !(await hasFocus(control)); stops += 1) {
      await page.keyboard.press("Tab");
    }
    await focusReaches(control);
    await page.keyboard.press("Enter");
  }
}

async function openApps() {
  const app = await sharedApp();
  await app.page.setViewportSize({ width: 800, height: 600 });
  await openSettings(app.page, "Messaging Apps");
  await app.page.getByText("No messaging apps connected yet").waitFor();
  return { ...app, writes: () => hqRequests(app.home.data, WRITES) };
}

async function openWizard(page: Page, app: string) {
  await press(page, "Connect app");
  await card(page, "Choose an app").getByRole("link", { name: app }).click();
}

test("a Telegram bot is connected by keyboard, and a second one though its answer is lost", async () => {
  const { page, api, writes, home, output } = await openApps();
  const token = page.getByLabel("Bot token");
  await openWizard(page, "Telegram");
  await page.getByRole("button", { name: "I'm new to Telegram" }).press("Enter");
  await tabTo(page, "Continue", "Continue", "I've opened BotFather", "I've created my bot");
  await tabTo(page, "I've copied the token");
  await focusReaches(token);
  await page.keyboard.type("1:very-secret-invalid\n");
  await page.getByText("Error: Telegram API error: 401 Unauthorized").waitFor();
  await token.fill(" 1:very-secret ");
  await tabTo(page, "Verify and continue");
  await page.getByText("Bot verified!@demo1_bot · Demo").waitFor();
  await tabTo(page, "Continue", "Robin", "Continue");
  await focusReaches(page.getByLabel("Allowed user IDs"));
  await page.keyboard.type("1, 2,,3 ");
  await tabTo(page, "Skip — allow everyone to message this bot", "Cancel", "Connect bot");
  await page.getByText("Your Telegram bot @demo1_bot is now connected.").waitFor();

  const agentId = (await api.agentsList())[0]?.id;
  const rule = { agentId, allowList: [], denyList: [] };
  expect(writes().map(({ path }) => path)).toEqual(["/credentials", "/channels"]);
  expect(writes()[1]?.body).toEqual({
    name: "Demo's Bot",
    adapter: "telegram",
    globalDenyList: [],
    routing: [{ ...rule, condition: { type: "sender", ids: ["1", "2", "3"] } }],
  });
  expect(await api.credentialsList()).toContain("channel:Demo's Bot:token");

  await page.getByRole("link", { name: "Done" }).click();
  await openWizard(page, "Telegram");
  await page.getByRole("button", { name: "I already have a bot token" }).click();
  await token.fill("2:very-secret");
  await press(page, "Verify and continue");
  const name = page.getByLabel("Connection name");
  await expect.poll(() => name.inputValue()).toBe("Demo's Bot 2");
  await page.keyboard.type("Demo's Bot");
  await page.getByText(`A connection named "Demo's Bot" already exists.`).waitFor();
  expect(await mainButton(page, "Continue").count()).toBe(0);
  await name.fill("Open bot");
  await press(page, "Continue", "Robin", "Continue");
  playTrial(home.data, { http: [{ route: "POST /channels", loseAnswer: true, times: 1 }] });
  await press(page, "Skip — allow everyone to message this bot", "I understand, allow everyone");
  await page.getByText("You're all set!").waitFor();
  expect((await api.channelsList()).map((channel) => channel.name)).toEqual([
    "Demo's Bot",
    "Open bot",
  ]);
  expect(await api.channelsGet("Open bot")).toMatchObject({
    routing: [{ ...rule, condition: { type: "default" } }],
  });

  const written = globSync(join(home.data, "**/*.{log,json,jsonl}"));
  expect(written).toContain((await api.logsPaths()).km);
  const traces = [output(), await page.content(), ...written.map((file) => readFileSync(file))];
  expect(traces.filter((trace) => trace.includes("very-secret"))).toEqual([]);
});

test("WhatsApp links by a scan, and is connected once though the answer is lost", async () => {
  const { page, api, cloud, home, writes } = await openApps();
  await api.channelsCreate({ name: "My WhatsApp", adapter: "telegram", token: "1:a", routing: [] });
  const code = page.getByRole("img", { name: "WhatsApp QR Code" });
  const waiting = async () =>
    (await (await cloud.operate("GET", "/whatsapp")).json()) as { id: string }[];

  await openWizard(page, "WhatsApp");
  await press(page, "Continue");
  await code.waitFor();
  expect(await waiting()).toHaveLength(1);
  await openSettings(page, "Messaging Apps");
  await expect.poll(waiting).toEqual([]);

  await openWizard(page, "WhatsApp");
  const first = await code.getAttribute("src");
  const pairing = `/whatsapp/${(await waiting())[0]?.id}`;
  await cloud.operate("POST", `${pairing}/next-code`);
  await expect.poll(() => code.getAttribute("src")).not.toBe(first);

  await cloud.operate("POST", `${pairing}/scan`);
  await page.getByLabel("Connection Name").waitFor();
  const keys = (await api.credentialsList()).filter((name) => name.startsWith("whatsapp-auth:"));
  const pairingId = keys[0]?.split(":")[1];
  expect(pairingId).toMatch(/^[0-9a-f]{8}$/);

  await tabTo(page, "Back");
  await page.getByText("WhatsApp linked!").waitFor();
  playTrial(home.data, { http: [{ route: "POST /channels", loseAnswer: true, times: 1 }] });
  await tabTo(page, "Continue", "Continue", "Robin");
  expect(await mainButton(page, "Connect WhatsApp").count()).toBe(0);
  await tabTo(page, "Cancel");
  await page.keyboard.press("Shift+Tab");
  await tabTo(page, "Robin", "I understand, allow everyone", "Connect WhatsApp");
  await page.getByText("WhatsApp connected!").waitFor();
  expect(writes().at(-1)?.body).toMatchObject({
    name: "My WhatsApp 2",
    whatsappPairingId: pairingId,
    routing: [{ condition: { type: "default" } }],
  });
  expect(await waiting()).toEqual([]);
});

test("rules and blocked senders are changed, also after a failed read", async () => {
  const { page, api, home } = await openApps();
  const name = "50% a/b? #ü ";
  await api.channelsCreate({ name, adapter: "telegram", token: "1:a", routing: [] });
  await openSettings(page, "Plugins");
  await openSettings(page, "Messaging Apps");
  await page.getByRole("link", { name: "0 agents connected" }).click();
  const rules = card(page, "Connected agents").getByRole("listitem");
  const trigger = page.getByLabel("Who triggers this rule?");

  await press(page, "Add routing rule");
  await page.getByLabel("Sender IDs (comma-separated)").fill("7, 8");
  await press(page, "Add rule");
  await rules.getByText("Specific senders: 7, 8").waitFor();
  await trigger.waitFor({ state: "detached" });
  await press(page, "Add routing rule");
  await trigger.selectOption("Everyone");
  expect(await button(page, "Add rule").isDisabled()).toBe(true);
  await press(page, "I understand, allow everyone", "Add rule");
  await trigger.waitFor({ state: "detached" });
  await button(page, "Move rule 2 up").press("Enter");
  await rules.first().getByText("Everyone (default)").waitFor();
  await focusReaches(button(page, "Move rule 1 down"));
  await press(page, "Remove rule 1");
  await expect.poll(() => rules.allTextContents()).toEqual(["Rule 1Specific senders: 7, 8→ Robin"]);
  // It shows before the HQ has saved it.
  await expect.poll(() => button(page, "Remove rule 1").isEnabled()).toBe(true);

  const sender = page.getByPlaceholder("Enter sender ID");
  playTrial(home.data, { http: [{ route: "GET /channels", status: 503, times: 1 }] });
  await sender.fill("11");
  await sender.press("Enter");
  await page.getByText(/^Could not block the sender\./).waitFor();
  expect(await sender.inputValue()).toBe("11");
  await sender.press("Enter");
  await button(page, "Unblock 11").waitFor();
  await sender.fill("12, 13");
  await press(page, "Block");
  await button(page, "Unblock 13").waitFor();
  expect((await api.channelsGet(name)).globalDenyList).toEqual(["11", "12", "13"]);

  await page.getByRole("link", { name: "Manage" }).click();
  await button(page.getByRole("table"), "Robin").click();
  await page.getByRole("tab", { name: "Channels" }).click();
  await page.getByText(name.trim()).waitFor();

  await page.getByRole("link", { name: "Edit" }).click();
  await page.getByRole("link", { name: "1 agent connected" }).click();
  await press(page, "Delete channel");
  playTrial(home.data, { http: [{ route: "DELETE /channels/*", loseAnswer: true, times: 1 }] });
  await button(page.getByRole("dialog"), "Delete").click();
  await page.getByText("No messaging apps connected yet").waitFor();
});
