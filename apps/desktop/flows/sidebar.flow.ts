import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { conversation, newChat, openChat, send } from "./support/chat.ts";
import { hasFocus } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { seriousFaults } from "./support/inspection.ts";
import { sharedApp } from "./support/shared.ts";
import { sidebar } from "./support/work.ts";

const chatsOf = ({ page }: RunningApp) => page.getByRole("list", { name: "Chats with Robin" });
const chat = (app: RunningApp, name: string) =>
  chatsOf(app).getByRole("button", { name, exact: true });

/** The HQ names a chat after its first message. */
async function writeChat(app: RunningApp, message: string): Promise<void> {
  await newChat(app);
  await chat(app, "New Conversation").waitFor();
  const { items } = await app.api.chatListConversations();
  const empty = items.find(({ lastSeq }) => lastSeq === 0);
  if (!empty) throw new Error("There is no new chat");
  await app.api.chatSend(empty, randomUUID(), message);
  await chat(app, message).waitFor();
  await expect.poll(async () => (await app.api.chatGetConversation(empty))?.status).toBe("idle");
}

test("a chat is started once, archived, taken back and renamed", async () => {
  const app = await sharedApp();
  playTrial(app.home.data, { speed: 50 });
  await newChat(app);
  await chat(app, "New Conversation").waitFor();
  await newChat(app);
  expect((await app.api.chatListConversations()).items).toHaveLength(1);

  await writeChat(app, "Plans");
  await writeChat(app, "Notes");
  expect(await chat(app, "Notes").getAttribute("aria-current")).toBe("page");

  playTrial(app.home.data, {
    http: [
      {
        route: "POST /conversations/*/archive",
        status: 409,
        times: 1,
        body: {
          code: "validation_failed",
          error: "A goal is active.",
          retryable: false,
          details: { reason: "goal" },
        },
      },
    ],
  });
  const archive = chatsOf(app).getByRole("button", { name: "Archive chat" });
  await chat(app, "Notes").hover();
  await archive.click();
  expect(await chatsOf(app).getByRole("alert").textContent()).toBe(
    "Pause or clear the goal first.",
  );

  await archive.click();
  await chat(app, "Notes").waitFor({ state: "detached" });
  expect(await chat(app, "Plans").getAttribute("aria-current")).toBe("page");
  await app.page.getByRole("button", { name: "Undo" }).click();
  await chat(app, "Notes").waitFor();

  await chat(app, "Notes").focus();
  await app.page.getByRole("button", { name: "More for Notes" }).press("Enter");
  await app.page.getByRole("menuitem", { name: "Rename" }).press("Enter");
  await app.page.getByLabel("Chat name").fill("Minutes");
  await app.page.keyboard.press("Enter");
  await chat(app, "Minutes").waitFor();
  expect(await hasFocus(chat(app, "Minutes"))).toBe(true);
  expect(await chat(app, "Plans").getAttribute("aria-current")).toBe("page");
});

test("what changed while the HQ's events were not heard is read when they are back", async () => {
  const app = await sharedApp();
  await app.page.getByRole("button", { name: "Robin", exact: true }).waitFor();
  const [robin] = await app.api.agentsList();
  if (!robin) throw new Error("There is no agent");

  playTrial(app.home.data, { http: [{ route: "GET /events", status: 503 }] });
  // Choosing the HQ once more opens its event stream anew.
  await app.api.gatewayConnectionUseLocal();
  await expect
    .poll(() => hqRequests(app.home.data, "GET /events").map(({ status }) => status))
    .toContain(503);
  await app.api.agentsUpdate(robin.id, { name: "Wren" });
  playTrial(app.home.data, {});
  await app.page.getByRole("button", { name: "Wren", exact: true }).waitFor();
});

test("the shell works by keyboard and has its names", async () => {
  const { page } = await sharedApp();
  const agent = page.getByRole("button", { name: "Robin", exact: true });
  await agent.waitFor();
  expect(await seriousFaults(page)).toEqual([]);

  await page.keyboard.press("Control+/");
  const sheet = page.getByRole("dialog", { name: "Keyboard shortcuts" });
  await sheet.waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.press("Control+/");
  await sheet.waitFor({ state: "hidden" });

  await page.keyboard.press("Control+/");
  await page.keyboard.press("Control+n");
  await page.getByRole("dialog", { name: "Select agent" }).waitFor();
  await sheet.waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  // Held down, until it repeats.
  for (const key of ["Control", "b", "b"]) await page.keyboard.down(key);
  for (const key of ["b", "Control"]) await page.keyboard.up(key);
  await page.getByRole("button", { name: "Expand sidebar" }).first().waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  await agent.focus();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Collapse sidebar" }).first().waitFor();
  expect(await agent.getAttribute("aria-expanded")).toBe("true");
  expect(await hasFocus(agent)).toBe(true);
});

test("what an agent at the end of the list unfolds is brought into view below it", async () => {
  const app = await openChat(50);
  await app.page.setViewportSize({ width: 1000, height: 500 });
  await send(app, "/crewlet");
  // It makes the list lower.
  await sidebar(app).getByRole("button", { name: "Needs you, 7 items" }).waitFor();
  const wren = sidebar(app).getByRole("button", { name: /^Wren/ });
  await wren.click();
  const list = sidebar(app).getByRole("list", { name: "Agents", exact: true });
  const isInSight = () =>
    list.evaluate((list) => {
      const [frame, item] = [list, list.lastElementChild].map((at) => at?.getBoundingClientRect());
      return frame && item && item.top >= frame.top && item.bottom <= frame.bottom;
    });
  await sidebar(app).getByRole("list", { name: "Chats with Wren" }).waitFor();
  await expect.poll(isInSight).toBe(true);
});

test("the open chat's row is in sight after a start, while agents tell above what they are at", async () => {
  const app = await openChat(50);
  const { page } = app;
  await page.setViewportSize({ width: 1000, height: 500 });
  await send(app, "/crewlet");
  // By keyboard: the rows go down with each line that comes above them, away from under a hand.
  for (const name of [/^Wren/, /^Release 2\.4/]) {
    await sidebar(app).getByRole("button", { name }).press("Enter");
  }
  await conversation(app).getByText("Publish release 2.4").first().waitFor();
  await page.reload();
  await sidebar(app).getByText("Next routine").first().waitFor();
  const isInSight = () =>
    sidebar(app)
      .getByRole("list", { name: "Agents", exact: true })
      .evaluate((list) => {
        const row = list.querySelector("[aria-current=page]")?.getBoundingClientRect();
        return row !== undefined && row.bottom <= list.getBoundingClientRect().bottom;
      });
  await expect.poll(isInSight).toBe(true);
});
