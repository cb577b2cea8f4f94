import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { button, focusReaches, pressKeys } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { atRest } from "./support/inspection.ts";
import { refusal, sidebar } from "./support/work.ts";

/** After so long a second Enter is meant for what has the focus by then. */
const PRESS_MS = 500;

const item = ({ page }: RunningApp, name: string): Locator =>
  page.getByRole("list", { name: "Needs you" }).getByRole("listitem", { name });

/** Once a card has gone; an Enter that comes sooner is still meant for that one. */
async function focusPassesTo(card: Locator): Promise<void> {
  await focusReaches(card);
  await sleep(PRESS_MS);
}

test("the inbox is reached by Ctrl+J and emptied by arrows and Enter alone", async () => {
  const app = await openChat(50);
  const { page, home } = app;
  for (const [at, command] of [
    "/routine-stopped",
    "/held-changing",
    "/limit",
    "/question",
  ].entries()) {
    await send(app, command);
    await page.getByRole("button", { name: `Needs you, ${at + 1} item` }).waitFor();
    await endOfReply(app);
  }
  const routine = item(app, "stopped after 3 failed runs");
  const held = item(app, "Send an email to Ada");
  const limit = item(app, "Raise it, or wait for the daily reset.");
  const question = item(app, "Robin has 2 questions for you");

  await pressKeys(page, "Control+j");
  await focusReaches(routine);
  await pressKeys(page, "Control+j", "ArrowDown");
  await focusReaches(limit);
  await limit.getByText("USD 5.00 of USD 5.00 used today. Your own chats still work.").waitFor();
  await button(limit, "Raise to USD 10").waitFor();
  await sidebar(app).getByText("Limit reached").waitFor();
  playTrial(home.data, { http: [refusal("PATCH /agents/*/autonomy", "Not today.")] });
  await pressKeys(page, "Enter");
  await limit.getByRole("alert").getByText("Not today.").waitFor();
  playTrial(home.data, { speed: 50 });
  await pressKeys(page, "Enter");
  await button(page, "Needs you, 3 items").waitFor();
  await sidebar(app).getByText("Limit reached").waitFor({ state: "detached" });
  expect(hqRequests(home.data, /^PATCH .*autonomy/).at(-1)?.body).toEqual({ dailyLimitUsd: 10 });

  await focusPassesTo(question);
  await question.getByRole("radio", { name: "A table" }).waitFor();
  await pressKeys(page, "Enter", "ArrowDown", "Enter");
  await focusReaches(question.getByText("What belongs in it?"));
  await pressKeys(page, "ArrowDown", "ArrowDown");
  await focusReaches(question.getByRole("checkbox", { name: "Dates" }));
  await pressKeys(page, "Enter", "ArrowDown", "ArrowDown", "ArrowDown", "Enter");

  await focusPassesTo(held);
  await held.getByText("Tuesday at ten").waitFor();
  await pressKeys(page, "Enter", "ArrowDown", "Enter");
  await held.getByText("This changed after it opened. Read it again before you answer.").waitFor();
  await held.getByText("Thursday at ten").waitFor();
  await pressKeys(page, "ArrowUp", "ArrowUp", "Enter");
  await held.getByText("Sent", { exact: true }).waitFor();
  const answers = hqRequests(home.data, "POST /accounts/commands");
  expect(answers.map(({ status }) => status)).toEqual([400, 200]);

  // Nobody has chosen this card: the first Enter only leads to what it would do.
  await focusPassesTo(routine);
  await pressKeys(page, "Enter");
  await focusPassesTo(button(routine, "Resume routine"));
  await pressKeys(page, "Enter");
  await page.getByText("Nothing needs you now. Your agents keep working on their own.").waitFor();
  expect(await page.getByRole("button", { name: /^Needs you/ }).count()).toBe(0);

  await page.goBack();
  await conversation(app).getByText("go on with this:").waitFor();
  await conversation(app).getByRole("definition").getByText("A table").waitFor();
});

test("the crew brings items of every kind, and an answer that is refused can be sent again", async () => {
  const app = await openChat(50);
  const { page, home } = app;
  playTrial(home.data, { speed: 50, http: [{ route: "GET /accounts/actions/*", status: 503 }] });
  await send(app, "/crewlet");
  await button(page, "Needs you, 7 items").click();

  const held = item(app, "Send an email to Ada");
  await held.getByText("Couldn't load what the agent wants to do.").waitFor();
  expect(await button(held, "Send: Send an email to Ada").isDisabled()).toBe(true);

  // It is read before it is in sight, or it would move what is pressed below it.
  const question = item(app, "Pablo has a question for you");
  await question.getByRole("radio", { name: "Other" }).waitFor();
  const thread = item(app, "Pablo and Juno are paused");
  await thread.getByText("Resume allows 6 more replies.").waitFor();
  await button(thread, "Close thread").click();
  await item(app, "Wren reached the daily limit")
    .getByRole("button", { name: /^Wait until/ })
    .click();
  await button(page, "Needs you, 5 items").waitFor();

  await question.getByRole("radio", { name: "Other" }).click();
  await page.keyboard.type("Like a poem");
  const refuse = { code: "conversation_busy", error: "Busy.", retryable: true } as const;
  playTrial(home.data, { speed: 50, commands: [{ type: "message", refuse, times: 1 }] });
  await button(question, "Submit").click();
  await question.getByRole("alert").getByText("Busy.").waitFor();
  expect(await question.getByLabel("Your answer").inputValue()).toBe("Like a poem");
  await button(question, "Submit").click();
  await button(page, "Needs you, 4 items").waitFor();

  // The list closes up, and a hand needs a moment to see where its cards are now.
  await sleep(1500);
  await button(item(app, "Publish release 2.4"), "Open chat").click();
  const goal = page.getByRole("region", { name: "Goal: Blocked" });
  await goal.getByText("The download server doesn't accept the deploy key.").waitFor();
  await pressKeys(page, "Control+j");
  await button(item(app, "needs a new sign-in"), "Open Connectors").click();
  await page.getByRole("heading", { name: "Connectors (MCP)", level: 2 }).waitFor();
});

test("what lies below an email that was sent stays in its place until the hand rests", async () => {
  const app = await openChat(50);
  const { page } = app;
  await send(app, "/held-send");
  await button(page, "Needs you, 1 item").click();
  const held = item(app, "Send an email to Ada");
  const yes = button(held, "Send: Send an email to Ada");
  await expect.poll(() => yes.isEnabled()).toBe(true);
  const below = () => button(held, "Open chat").boundingBox();
  const before = await below();
  await yes.click();
  await held.getByText("Sent", { exact: true }).waitFor();
  expect(await below()).toEqual(before);
  await held.waitFor({ state: "detached" });
});

test("a button that slides under the resting pointer isn't pressed in place of another", async () => {
  const app = await openChat(50);
  const { page, home } = app;
  await send(app, "/held-send");
  await button(page, "Needs you, 1 item").click();
  const yes = button(page, "Send: Send an email to Ada");
  await expect.poll(() => yes.isEnabled()).toBe(true);
  await atRest(page);
  const { x = 0, y = 0, height = 0 } = (await yes.boundingBox()) ?? {};
  // Below where it stands until the email's text has been read.
  const place = [x + 10, y + height - 2] as const;

  // A page that has read the text shows it at once, and one with the chat on show reads it.
  await page.evaluate(() => location.assign("#/agents"));
  await page.reload();
  await button(page, "Needs you, 1 item").waitFor();
  playTrial(home.data, { speed: 50, http: [{ route: "GET /accounts/actions/*", delayMs: 500 }] });
  await page.mouse.move(...place);
  await pressKeys(page, "Control+j");
  const isYes = ([x, y]: readonly [number, number]) =>
    document.elementFromPoint(x, y)?.closest("button")?.textContent === "Send";
  await page.waitForFunction(isYes, place);
  await page.mouse.down();
  await page.mouse.up();
  await button(page, "Don't send: Send an email to Ada").press("Enter");
  await page.getByText("You said no", { exact: true }).waitFor();
  const answers = hqRequests(home.data, "POST /accounts/commands").map(({ body }) => body);
  expect(answers).toMatchObject([{ operation: { type: "deny_action" } }]);
});
