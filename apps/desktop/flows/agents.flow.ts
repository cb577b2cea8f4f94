import { globSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAgent } from "./support/agent-page.ts";
import type { RunningApp } from "./support/app.ts";
import { button, focusReaches, mainButton } from "./support/controls.ts";
import { restartHq } from "./support/hq-processes.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { PACE_MS } from "./support/presses.ts";
import { sharedApp } from "./support/shared.ts";

async function openWithKey(): Promise<RunningApp> {
  const app = await sharedApp();
  await app.page.getByRole("link", { name: "Manage" }).waitFor();
  await app.api.credentialsSet("anthropic-api-key:default", "sk-ant-secret");
  return app;
}

test("a refused creation can be mended; one that nobody can judge yet goes on by itself", async () => {
  const { page, home } = await openWithKey();
  const name = page.getByLabel("Agent name");
  const create = mainButton(page, "Create and open chat");
  const posts = () => hqRequests(home.data, "POST /agents").map(({ status }) => status);
  await page.getByRole("link", { name: "Create agent" }).click();
  await name.fill("Robin");
  await page.getByLabel("Instructions (optional)").fill("Be brief.");
  await create.click();
  await page.getByText("This agent name is in use. Enter another name.").waitFor();
  await focusReaches(name);

  playTrial(home.data, {
    http: [
      { route: "POST /agents", loseAnswer: true },
      { route: "GET /agents", status: 200, body: "no list" },
    ],
  });
  await name.fill("Scout");
  await create.click();
  await page.getByText(/^We could not confirm agent creation\./).waitFor();
  expect([await name.isDisabled(), await create.count()]).toEqual([true, 0]);
  await focusReaches(mainButton(page, "Check crewlet"));
  playTrial(home.data, {});
  await page.getByText("What can Scout do for you?").waitFor();
  expect(posts()).toEqual([409, "broken off"]);

  // Every attempt at the first chat sends the same, so that the HQ makes only one.
  playTrial(home.data, { http: [{ route: "POST /conversations", status: 503 }] });
  await page.getByRole("link", { name: "Create agent" }).click();
  await name.fill("Pilot");
  await create.click();
  await page.getByText("Agent created. The chat could not open. Retry the chat.").waitFor();
  playTrial(home.data, {});
  await mainButton(page, "Open chat").click();
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  const [refused, opened] = hqRequests(home.data, "POST /conversations").slice(-2);
  expect(opened?.body).toEqual(refused?.body);
  expect(posts()).toHaveLength(3);
});

test("each card saves its own fields, and what was typed survives refusals and reloads", async () => {
  const { page, home, api } = await openWithKey();
  const patches = () => hqRequests(home.data, /^PUT \/agents\//).map(({ body }) => body);
  const prompt = page.getByRole("textbox", { name: "System Prompt" });
  await openAgent(page, "Robin", "Configuration");
  await mainButton(page, /^System Prompt/).press("Enter");
  await prompt.fill("Answer in verse.");

  const [robin] = await api.agentsList();
  await api.agentsUpdate(robin?.id ?? "", { name: "Robyn" });
  await mainButton(page, "Robyn").waitFor();
  playTrial(home.data, { http: [{ route: "PUT /agents/*", status: 400, times: 1 }] });
  await mainButton(page, "Save").press("Enter");
  await page.getByText(/^Could not save\. The HQ was told to refuse this/).waitFor();
  expect(await prompt.inputValue()).toBe("Answer in verse.");
  await focusReaches(mainButton(page, "Save"));
  await page.keyboard.press("Enter");
  await focusReaches(mainButton(page, "System Prompt Answer in verse."));
  expect(patches().slice(1)).toEqual(Array(2).fill({ systemPrompt: "Answer in verse." }));

  await mainButton(page, /^Models/).click();
  await mainButton(page, "+ Add fallback").click();
  await mainButton(page, "Save").click();
  await page.getByLabel("Primary model").waitFor({ state: "detached" });
  await mainButton(page, /^Providers/).click();
  await page.getByLabel("Add provider...").selectOption("openai");
  for (const provider of ["openai", "anthropic"]) {
    await mainButton(page, `Remove ${provider}`).click();
  }
  await expect
    .poll(() => patches().slice(3))
    .toEqual([
      { model: "anthropic/claude-sonnet-4.5", fallbackModels: ["anthropic/claude-opus-4.5"] },
      { providers: ["anthropic", "openai"] },
      { providers: ["anthropic"] },
      { providers: null },
    ]);

  await mainButton(page, "Disable").press("Enter");
  await focusReaches(mainButton(page, "Enable"));
  await mainButton(page, "Remove").click();
  const dialog = page.getByRole("dialog", { name: "Remove Robyn?" });
  playTrial(home.data, { http: [{ route: "DELETE /agents/*", status: 503, times: 1 }] });
  await dialog.getByRole("button", { name: "Remove" }).click();
  await dialog.getByText(/^Could not remove the agent\./).waitFor();
  const texts = await page.evaluateHandle(() => {
    const seen: string[] = [];
    const watcher = new MutationObserver(() => seen.push(document.body.textContent));
    watcher.observe(document.body, { subtree: true, childList: true });
    return seen;
  });
  await dialog.getByRole("button", { name: "Remove" }).click();
  await page.getByRole("link", { name: "Create your first agent" }).waitFor();
  expect((await texts.jsonValue()).join()).not.toContain("Agent not found.");
});

test("without a browser one is offered, and its download is followed while it is shown", async () => {
  const { page, home } = await openWithKey();
  const reads = () => hqRequests(home.data, "GET /browser/status").length;
  await openAgent(page, "Robin", "Configuration");
  await mainButton(page, /^Tools/).click();
  await page.getByLabel("Select all").click();
  await mainButton(page, "Save").click();
  // So slow that the download can't end before the page is left.
  playTrial(home.data, { speed: 0.2 });
  await mainButton(page, "Download browser (about 170 MB)").click();
  await page.getByText(/^Downloading… \d+%$/).waitFor();

  await page.getByRole("link", { name: "Back to Agents" }).click();
  await page.getByRole("heading", { name: "Crewlet" }).waitFor();
  // That nothing happens can only be seen by waiting: a read on its way, then two of the poll's.
  await page.waitForTimeout(500);
  const readsAtLeaving = reads();
  await page.waitForTimeout(2200);
  expect(reads()).toBe(readsAtLeaving);

  await page.getByRole("main").getByRole("link", { name: "Create agent" }).click();
  await mainButton(page, "Advanced").click();
  await page.getByRole("heading", { name: "Your agent needs a browser" }).waitFor();

  // An agent whose chat didn't open leads to its page, which takes up the same download.
  playTrial(home.data, { speed: 0.2, http: [{ route: "POST /conversations", status: 503 }] });
  await page.getByLabel("Agent name").fill("Scout");
  await mainButton(page, "Create and open chat").click();
  // It takes the place of the button that was just pressed.
  await page.waitForTimeout(PACE_MS);
  await mainButton(page, "Review browser setup").click();
  await page.getByRole("tabpanel").getByText("Your agent needs a browser").waitFor();
  expect(page.url()).not.toContain("newBrowserTool");
  playTrial(home.data, { speed: 50 });
  await page.getByText("Browser ready.").waitFor();
  expect(hqRequests(home.data, "POST /browser/install")).toHaveLength(1);
});

test("two hundred agents are searched, opened and removed by keyboard", async () => {
  const app = await openWithKey();
  const { page, home, api } = app;
  const [robin] = await api.agentsList();
  const many = Array.from({ length: 200 }, (_, at) => ({
    ...robin,
    id: `a${at}`,
    name: `Agent ${at}`,
  }));
  for (const file of globSync(join(home.data, "orvanta/*/agents.json"))) {
    writeFileSync(file, JSON.stringify(many));
  }
  await restartHq(app);
  await page.getByRole("link", { name: "Manage" }).click();
  const rows = page.locator("tbody tr");
  await expect.poll(() => rows.count()).toBe(200);

  const search = page.getByLabel("Search agents");
  await rows.last().scrollIntoViewIfNeeded();
  await search.pressSequentially("AGENT 19");
  await expect.poll(() => rows.count()).toBe(11);

  for (const key of ["Tab", "Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await focusReaches(page.getByRole("dialog", { name: "Remove Agent 19?" }).getByText("Cancel"));
  for (const key of ["Tab", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => rows.count()).toBe(10);
  // The keyboard goes on from the next one.
  await focusReaches(rows.first());

  for (const key of ["Tab", "Enter"]) await page.keyboard.press(key);
  const title = page.getByRole("heading", { level: 1 });
  await button(title, "Agent 190").press("Enter");
  await page.keyboard.type(" Last ");
  await page.keyboard.press("Enter");
  await focusReaches(mainButton(page, "Last"));
});
