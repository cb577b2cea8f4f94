import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { button, card, focusReaches } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { openSettings } from "./support/settings.ts";

/** Waits for the nth page that was handed to the system's browser, and presses "Allow" on it. */
async function allowInBrowser({ control }: RunningApp, nth: number) {
  await expect.poll(() => control.opened()).toHaveLength(nth);
  const address = (await control.opened()).at(-1)?.target ?? "";
  const page = await (await fetch(address)).text();
  const action = /formaction="([^"]+)">Allow/.exec(page)?.[1] ?? "";
  expect((await fetch(new URL(action, address), { method: "POST" })).status).toBe(200);
}

test("a connector is added with a sign-in, and authorized again from the chat", async () => {
  const app = await openChat();
  const { page } = app;
  const dialog = page.getByRole("dialog");
  await send(app, "/connector-expired");
  await button(page, "Re-authorize").click();
  await dialog.getByRole("heading", { name: "Authorize library" }).waitFor();
  await button(dialog, "Close").click();
  // It doesn't open again for whoever comes back.
  await page.getByRole("link", { name: "Plugins" }).click();
  await page.getByRole("heading", { name: "Install plugin" }).waitFor();
  await page.goBack();
  await button(card(page, "library"), "Continue authorization").press("Enter");
  await button(dialog, "Cancel authorization").press("Enter");
  await focusReaches(button(card(page, "library"), "Re-authorize"));
  await page.keyboard.press("Enter");
  await dialog.waitFor();
  await page.keyboard.press("Escape");
  await focusReaches(button(card(page, "library"), "Continue authorization"));

  await button(page, "Add Connector").click();
  await dialog.getByLabel("Name", { exact: true }).fill("library");
  await dialog.getByLabel("URL").fill("https://tracker.example.com/mcp");
  await dialog.getByLabel("Client secret").fill("secret-of-the-client");
  await button(dialog, "+ Add variable").click();
  await dialog.getByPlaceholder("KEY").fill("TOKEN");
  await dialog.getByPlaceholder("value").fill("secret-of-the-environment");
  await button(dialog, "Connect").click();
  await dialog.getByText('A connector named "library" already exists.').waitFor();
  await dialog.getByLabel("Name", { exact: true }).fill("tracker");
  await button(dialog, "Connect").click();
  await dialog.getByRole("link", { name: "Open Authorization Page →" }).click();
  await allowInBrowser(app, 1);
  await dialog.waitFor({ state: "detached" });
  await expect
    .poll(() => card(page, "tracker").getByRole("listitem").allTextContents())
    .toEqual(["search", "read", "create"]);

  const logs = globSync(join(app.home.data, "**/*.{log,jsonl}"));
  const logged = logs.map((log) => readFileSync(log, "utf8")).join() + app.output();
  expect(logged).toContain("tracker.example.com");
  expect(logged).not.toContain("secret-of-the");

  await button(card(page, "tracker"), "Remove").click();
  await card(page, "tracker").waitFor({ state: "detached" });
});

test("an account is connected, sends only what the user has read, expires and is removed", async () => {
  const app = await openChat();
  const { page } = app;
  const chat = conversation(app);

  await send(app, "/connect");
  await button(chat, "Connect account").click();
  await button(chat, "Work").click();
  await button(chat, "Continue in browser").click();
  await chat.getByText("Finish signing in to Work in your browser.").waitFor();
  await allowInBrowser(app, 1);
  await chat.getByText("Work is connected as work@postbox.example.").waitFor();
  await endOfReply(app);

  playTrial(app.home.data, {
    speed: 20,
    http: [
      { route: "GET /accounts/actions/*", status: 503 },
      { route: "GET /accounts", status: 503, times: 1 },
    ],
  });
  await send(app, "/held-changing");
  const held = page.getByRole("article", { name: "Send an email to Ada" });
  const yes = button(held, "Send: Send an email to Ada");
  await held.getByText("Couldn't load what the agent wants to do.").waitFor();
  await endOfReply(app);
  expect(await yes.isDisabled()).toBe(true);
  const fields = [
    { label: "Message", value: "Take me off your list.\u{e0053}\u{e0045}" },
    { label: "Sum", value: "\u202e0001\u202c EUR 👩‍🚀" },
  ];
  playTrial(app.home.data, {
    speed: 20,
    http: [{ route: "GET /accounts/actions/*", change: { fields }, times: 1 }],
  });
  await button(held, "Try again").click();
  await held.getByText("Take me off your list.[2 hidden characters]").waitFor();
  await held.getByText("[hidden character]0001[hidden character] EUR 👩‍🚀").waitFor();
  await yes.click();
  await held.getByText("This changed after it opened. Read it again before you answer.").waitFor();
  await held.getByText("Thursday at ten").waitFor();
  await yes.click();
  await held.getByText("Sent", { exact: true }).waitFor();
  const answers = hqRequests(app.home.data, "POST /accounts/commands").slice(1);
  expect(answers.map(({ status }) => status)).toEqual([400, 200]);

  await send(app, "/account-expired");
  await chat.getByText("Needs sign-in again").last().waitFor();
  await openSettings(page, "Connectors (MCP)");
  const postbox = card(page, "Postbox");
  const signInAgain = button(postbox, "Sign in again: Work (work@postbox.example)");
  await signInAgain.click();
  await button(postbox, "Cancel sign-in: Work (work@postbox.example)").press("Enter");
  await signInAgain.waitFor();
  await focusReaches(postbox.getByRole("heading", { name: "Postbox" }));
  await signInAgain.click();
  await allowInBrowser(app, 3);
  await postbox.getByText("Connected", { exact: true }).waitFor();

  await button(postbox, "Connect another account").click();
  await page.keyboard.type("work");
  await page.keyboard.press("Enter");
  await postbox.getByText("Another account of this service has this label.").waitFor();
  await page.keyboard.press("Escape");

  await button(postbox, "Remove: Work (work@postbox.example)").click();
  await button(postbox, "Remove").click();
  await postbox.getByText("No Postbox accounts yet.").waitFor();
});

test("an unread allow-list can't be overwritten, and a plugin's code waits for trust", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  const patterns = ["https://a.example/*", "https://b.example/*", "https://*.c.example/*"];
  await api.mcpSetAllowlist(patterns);
  playTrial(home.data, { http: [{ route: "GET /runtime/mcp/allowlist", status: 503 }] });

  await openSettings(page, "Connectors (MCP)");
  await button(page, "URL Allowlist").click();
  await page.getByRole("alert").getByText("The HQ was told to refuse this.").waitFor();
  expect(await page.getByText("No URL restrictions configured").count()).toBe(0);
  expect(await page.getByLabel("URL pattern").count()).toBe(0);
  playTrial(home.data, {});
  await button(page, "Refresh connectors").click();
  await page.getByRole("textbox", { name: "URL pattern" }).fill(" https://d.example/* ");
  await button(page, "Add").click();
  await expect.poll(() => api.mcpGetAllowlist()).toEqual([...patterns, "https://d.example/*"]);

  const refused = { route: "PUT /runtime/mcp/allowlist", status: 503 };
  playTrial(home.data, { http: [{ ...refused, hold: true }] });
  await page.getByRole("textbox", { name: "URL pattern" }).fill("https://e.example/*");
  await button(page, "Add").click();
  await page.getByRole("link", { name: "Plugins" }).click();
  playTrial(home.data, { http: [refused] });
  await page.getByText("The URL Allowlist could not be saved: The HQ was told to").waitFor();
  playTrial(home.data, {});
  await page.getByRole("link", { name: "Connectors (MCP)" }).click();
  await page.getByText("4 patterns allowed").waitFor();
  await button(page, "URL Allowlist").click();
  await expect
    .poll(() => page.getByRole("textbox", { name: "URL pattern" }).inputValue())
    .toBe("https://e.example/*");
  const dialog = page.getByRole("dialog");
  await button(page, "Add Connector").click();
  await dialog.getByLabel("Name", { exact: true }).fill("foreign");
  await dialog.getByLabel("URL").fill("https://e.example/mcp");
  await button(dialog, "Connect").click();
  await dialog.getByText("Your URL Allowlist does not allow this URL.").waitFor();
  await button(dialog, "Cancel").click();

  await page.getByRole("link", { name: "Plugins" }).click();
  await page.getByLabel("Source").fill("git:someone/dangerous-helper");
  await button(page, "Install").click();
  await page.getByText('Warning: scan verdict is "dangerous". It downloads and runs').waitFor();
  const plugin = card(page, "dangerous-helper");
  expect(await plugin.getByTitle("Not in effect").allTextContents()).toEqual(["hooks", "mcp"]);
  expect(await api.mcpListConnectors()).toEqual([]);

  playTrial(home.data, { http: [{ route: "* /plugins/*", status: 503, times: 1 }] });
  await button(plugin, "Trust").click();
  await button(dialog, "Trust Plugin").click();
  await dialog.getByText("The HQ was told to refuse this.").waitFor();
  await button(dialog, "Trust Plugin").click();
  await button(plugin, "Revoke trust").waitFor();
  expect(await plugin.getByTitle("Not in effect").count()).toBe(0);
  expect(await api.mcpListConnectors()).toMatchObject([{ plugin: "dangerous-helper" }]);

  playTrial(home.data, { http: [{ route: "PUT /plugins/*", loseAnswer: true, times: 1 }] });
  await button(plugin, "Revoke trust").click();
  await plugin.getByText("Not trusted.").waitFor();
  await focusReaches(button(plugin, "Trust"));

  await button(plugin, "Disable").press("Enter");
  // It says so before the list has been read again, and is off until then.
  await focusReaches(button(plugin, "Enable"));
  await page.keyboard.press("Enter");
  await dialog.waitFor();
  await page.keyboard.press("Escape");
  await focusReaches(button(plugin, "Disable"));

  await page.getByLabel("Source").fill("git:someone/dangerous-helper");
  await button(page, "Install").click();
  await page.getByText("Installed; reload pending. It replaces").waitFor();

  playTrial(home.data, { http: [{ route: "DELETE /plugins/*", status: 503, times: 1 }] });
  await button(plugin, "Remove").click();
  await button(dialog, "Remove").click();
  await dialog.getByText("The HQ was told to refuse this.").waitFor();
  await button(dialog, "Remove").click();
  await dialog.waitFor({ state: "detached" });
  expect(await plugin.count()).toBe(0);
});
