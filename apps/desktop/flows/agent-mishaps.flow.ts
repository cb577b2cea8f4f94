import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { openAgent } from "./support/agent-page.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { button, focusReaches } from "./support/controls.ts";
import { endHqs } from "./support/hq-processes.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

/** As a hand does it: the page has changed by the second click. */
async function doubleClick(page: Page, control: Locator, between: () => Promise<unknown>) {
  await control.click();
  await between();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
}

test("a double click or a held Enter doesn't press what has moved into its place", async () => {
  const { page, api, home } = await openChat();
  const [agent] = await api.agentsList();
  await api.agentsUpdate(agent?.id ?? "", { mcpServers: ["a", "b", "c", "d"] });
  await openAgent(page, "Robin", "Configuration");
  await button(page, /^Connectors/).click();

  const isGone = (name: string) => button(page, name).waitFor({ state: "detached" });
  await doubleClick(page, button(page, "Remove a"), () => isGone("Remove a"));
  // Straight after the mouse, Enter is the page's own.
  await button(page, "Remove b").press("ScrollLock");
  await page.keyboard.down("Enter");
  await isGone("Remove b");
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await button(page, "Remove d").click();
  await expect
    .poll(() => hqRequests(home.data, /^PUT \/agents/).map(({ body }) => body))
    .toEqual(["abcd", "bcd", "cd", "c"].map((names) => ({ mcpServers: [...names] })));

  await button(page, /^System Prompt/).click();
  const prompt = page.getByLabel("System Prompt", { exact: true });
  await prompt.fill("Lines:");
  await page.keyboard.down("Enter");
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect(await prompt.inputValue()).toBe("Lines:\n\n");
});

test("what the HQ did is shown even when its answer was lost", async () => {
  const app = await openChat(50);
  const { page, home } = app;
  await send(app, "/memory");
  await conversation(app).getByText("/memory").first().waitFor();
  await expect
    .poll(async () => (await app.api.chatListConversations()).items)
    .toMatchObject([{ title: "Memory" }]);
  await endOfReply(app);
  await openAgent(page, "Robin", "Memory");
  await button(page, /^date-format/).waitFor();
  const http = ["POST *", "DELETE *"].map((route) => ({ route, loseAnswer: true }));
  playTrial(home.data, { http });

  await button(page, /^date-format/).click();
  await button(page, "Delete").click();
  await page.getByRole("heading", { name: "Memory (1)" }).waitFor();

  // Unseen, it would be made a second time, and run twice every day.
  await page.getByRole("tab", { name: "Work" }).click();
  await button(page, "New routine").click();
  await page.getByLabel("Name", { exact: true }).fill("News");
  await page.getByLabel("Instructions").fill("Sum up the news.");
  await button(page, "Create routine").click();
  await button(page, "More for News").waitFor();

  await page.getByRole("link", { name: "Manage" }).click();
  await button(page, "Remove Robin").press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  await focusReaches(page.getByRole("heading", { name: "Crewlet" }));
});

test("a change is told as it ended: unanswered, too late, or after its page was left", async () => {
  const { page, home } = await openChat();
  const createRoutine = async (name: string) => {
    await button(page, "New routine").click();
    await page.getByLabel("Name", { exact: true }).fill(name);
    await page.getByLabel("Instructions").fill("Sum up the news.");
    await button(page, "Create routine").click();
  };
  await openAgent(page, "Robin", "Work");
  await button(page, "New routine").waitFor();

  // Made, but neither the answer nor the list arrives: nobody may ask for it again.
  const unreadable = { route: "GET /agents/*/routines", status: 503 };
  playTrial(home.data, { http: [{ route: "POST *", loseAnswer: true }, unreadable] });
  await createRoutine("Morning brief");
  await page.getByText("HQ did not answer. We are checking whether this was done.").waitFor();
  expect(await button(page, "Saving…").isVisible()).toBe(true);
  playTrial(home.data, { http: [] });
  await button(page, "More for Morning brief").waitFor();
  await page.getByRole("form").waitFor({ state: "detached" });

  // Refused after the page was left.
  const refusal = { code: "unavailable", error: "The disk is full.", retryable: false };
  const refused = { route: "POST *", status: 409, body: refusal };
  playTrial(home.data, { http: [{ ...refused, hold: true }] });
  await createRoutine("Evening brief");
  await page.getByRole("link", { name: "Settings" }).click();
  playTrial(home.data, { http: [refused] });
  await page.getByText("Evening brief could not be saved: The disk is full.").waitFor();
  expect(hqRequests(home.data, /^POST .*routines/)).toHaveLength(2);
});

test("a list that could not be read again offers a retry, and needs none once the HQ is back", async () => {
  const { page, home } = await openChat();
  await openAgent(page, "Robin", "Overview");
  await page.getByText("No skills yet.").waitFor();
  playTrial(home.data, { http: [{ route: "GET /agents/*/skills", status: 503 }] });
  await page.getByRole("tab", { name: "Skills" }).click();
  await button(page, "Try again").waitFor();

  playTrial(home.data, {});
  await endHqs(home.data);
  await button(page, "Try again").waitFor({ state: "detached" });
  await expect.poll(() => hqRequests(home.data, /skills$/).at(-1)?.status).toBe(200);
});
