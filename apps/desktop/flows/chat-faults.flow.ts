import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Trial } from "../../hq/src/trials/trial-file.ts";
import type { RunningApp } from "./support/app.ts";
import {
  chooseForChat,
  conversation,
  endOfReply,
  messageBox,
  newChat,
  openChat,
  send,
  startChat,
  unsent,
} from "./support/chat.ts";
import { hqFrames } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

const play = ({ home }: RunningApp, trial: Trial) => playTrial(home.data, { speed: 50, ...trial });
const row = ({ page }: RunningApp, name: string) =>
  page.getByRole("navigation").getByRole("button", { name, exact: true });
const tab = ({ page }: RunningApp, name: string) => page.getByRole("tab", { name });
const refusal = (error: string) => ({ code: "validation_failed", error, retryable: false });

async function talk(app: RunningApp, text: string): Promise<void> {
  await send(app, text);
  await conversation(app).getByText(`You wrote: “${text}”.`).waitFor();
  await endOfReply(app);
}

/** "Plans" and "Notes", the second one on show. */
async function startTwoChats(): Promise<RunningApp> {
  const app = await openChat(50);
  await talk(app, "Plans");
  await tab(app, "Plans").waitFor();
  await newChat(app);
  await conversation(app).getByText("You wrote").waitFor({ state: "detached" });
  await talk(app, "Notes");
  await tab(app, "Notes").waitFor();
  return app;
}

test("the chat comes back by itself after each single failure of its connection", async () => {
  const app = await startTwoChats();
  const { page, control, home } = app;
  const offline = page.getByText("HQ offline");
  const reconnecting = page.getByText("Reconnecting…");

  // The list is read whenever the chat screen opens, unless it was just read.
  await sleep(3000);
  await page.evaluate(() => {
    location.hash = "#/nowhere";
  });
  await messageBox(app).waitFor({ state: "detached" });
  play(app, { http: [{ route: "GET /conversations", drop: true }] });
  await row(app, "Notes").click();
  await offline.waitFor();
  await page.keyboard.type("Written without a line");
  await page.keyboard.press("Enter");
  await unsent(app).getByText("Goes out as soon as your HQ is back.").waitFor();
  play(app, {});
  await conversation(app).getByText("You wrote: “Written without a line”.").waitFor();
  expect(await unsent(app).count()).toBe(0);

  const bootstrap = "GET /conversations/*/bootstrap";
  play(app, { http: [{ route: bootstrap, status: 503 }] });
  await tab(app, "Plans").click();
  await reconnecting.waitFor();
  play(app, {});
  await reconnecting.waitFor({ state: "detached" });
  await talk(app, "After the read");

  const relayPage = { status: 404, contentType: "text/html", body: "<h1>No tunnel</h1>" };
  play(app, { http: [{ route: "GET /conversations/*", ...relayPage }] });
  await send(app, "Through the relay");
  await offline.first().waitFor();
  play(app, {});
  await conversation(app).getByText("You wrote: “Through the relay”.").waitFor();
  await expect.poll(() => offline.count()).toBe(0);
  await talk(app, "After the relay");

  const { items } = await app.api.chatListConversations();
  const seq = (items.find(({ title }) => title === "Plans")?.lastSeq ?? 0) + 1;
  play(app, { frames: { skip: [seq], closeAfter: { seq, code: 4429 } } });
  await send(app, "Not acknowledged");
  await page.getByText("rate limit reached").first().waitFor();
  await conversation(app).getByText("You wrote: “Not acknowledged”.").waitFor();
  await expect.poll(() => page.getByText("rate limit reached").count()).toBe(0);

  const sockets = hqFrames(home.data, "hello").length;
  await control.power("resume");
  await expect.poll(() => hqFrames(home.data, "hello").length).toBeGreaterThan(sockets);
  await talk(app, "After the sleep");

  play(app, { commands: [{ type: "message", close: { code: 4401 }, times: 1 }] });
  await send(app, "Refused");
  const refused = page.getByText("authorization failed");
  await refused.first().waitFor();
  await tab(app, "Notes").click();
  await conversation(app).getByText("You wrote: “Notes”.").waitFor();
  expect(await refused.count()).toBe(0);
});

test("a message that is on its way while the HQ's health is first asked for is not cut off", async () => {
  const app = await startChat(50);
  play(app, { commands: [{ type: "message", hold: true }] });
  await send(app, "Plans");
  await expect.poll(() => app.api.gatewayGetStatus()).toBe("healthy");
  play(app, {});
  await conversation(app).getByText("You wrote: “Plans”.").waitFor();
  expect(hqFrames(app.home.data, "subscribe_conversation")).toHaveLength(1);
});

test("a message still goes out when its chat is left at once", async () => {
  const app = await startTwoChats();
  play(app, { http: [{ route: "GET /conversations/*", hold: true }] });
  await send(app, "Quick");
  await tab(app, "Plans").click();
  await conversation(app).getByText("You wrote: “Notes”.").waitFor({ state: "detached" });
  play(app, {});
  await expect
    .poll(() => hqFrames(app.home.data, "message").at(-1))
    .toMatchObject({ text: "Quick" });
  await tab(app, "Notes").click();
  await conversation(app).getByText("You wrote: “Quick”.").waitFor();
});

const picture = {
  name: "dot.gif",
  mimeType: "image/gif",
  buffer: Buffer.from("R0lGODlhAQABAAAAACwAAAAAAQABAAA=", "base64"),
};

test.each([
  { what: "message with a picture", type: "message", files: [picture] },
  { what: "queued message", type: "enqueue_input", files: [] },
])("a $what that is on its way at a reload stands there once", async ({ type, files }) => {
  const app = await startTwoChats();
  const { page, home } = app;
  const tries = () => hqFrames(home.data, type).filter(({ text }) => text === "then once");
  if (type === "enqueue_input") {
    await send(app, "/wait 400");
    await conversation(app).getByText("Let me think about it").waitFor();
  }
  play(app, { commands: [{ type, hold: true }] });
  await page.locator("input[type=file]").setInputFiles(files);
  await send(app, "then once");
  await expect.poll(tries).toHaveLength(1);
  await messageBox(app).fill("then more");
  // The browser takes a moment to keep the picture.
  await page.waitForTimeout(500);
  await page.reload();
  await conversation(app).getByText("then once", { exact: true }).waitFor();
  expect(await messageBox(app).inputValue()).toBe("then more");
  await messageBox(app).press("Enter");

  play(app, {});
  await conversation(app).getByText("You wrote: “then more”.").waitFor();
  await endOfReply(app);
  expect(await conversation(app).getByText("then once", { exact: true }).count()).toBe(1);
  expect(await unsent(app).count()).toBe(0);
});

test("what can't be done to a chat says why, and an archived one can be deleted", async () => {
  const app = await startTwoChats();
  const { page } = app;

  play(app, {
    speed: 1,
    http: [{ route: "POST /conversations", status: 400, body: refusal("Robin rests today.") }],
  });
  await newChat(app);
  await page.getByText("Could not start a new chat. Robin rests today.").waitFor();
  await page.getByRole("tab").last().click();
  await send(app, "/wait 3600");
  await conversation(app).getByText("Let me think about it").waitFor();
  await chooseForChat(app, "Notes", "Rename");
  await page.getByRole("textbox", { name: "Chat name" }).fill("Ideas");
  await page.keyboard.press("Enter");
  await page.getByText('Could not rename the chat to "Ideas". Stop the reply first.').waitFor();

  const [plans] = (await app.api.chatListConversations()).items.filter((c) => c.title === "Plans");
  await chooseForChat(app, "Plans", "Archive chat");
  await page.getByRole("button", { name: /^Archived/ }).click();
  await chooseForChat(app, "Plans", "Delete…");
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await expect.poll(async () => (await app.api.chatListConversations()).items).toHaveLength(1);

  const open = (address: string) =>
    page.evaluate((hash) => {
      location.hash = hash;
    }, address);
  await open("#/nowhere");
  await messageBox(app).waitFor({ state: "detached" });
  await open(`#/chat?agentId=&conversationId=${plans?.id}&origin=gateway`);
  await page.getByText("Conversation not found").waitFor();
  await conversation(app).getByText("You wrote: “Notes”.").waitFor();
});

test("a first list that the HQ refuses says so, until it is read", async () => {
  const app = await openChat(50);
  const { page } = app;
  await page.getByRole("button", { name: "Close Robin" }).click();
  await page.waitForURL((url) => !url.hash.includes("conversationId"));
  play(app, { http: [{ route: "GET /conversations", status: 500, body: refusal("Disk full.") }] });
  await page.reload();
  const reason = page.getByText("Your chats did not load. Disk full.");
  await reason.waitFor();
  play(app, {});
  await reason.waitFor({ state: "detached" });
  await page
    .getByRole("main")
    .getByRole("button", { name: /^Robin/ })
    .click();
  await conversation(app).waitFor();
});

test.each([
  { what: "comes back by itself", code: 1011 },
  { what: "is given up and opened anew", code: 4429 },
])("an answer that is lost with a socket that $what can be sent again", async ({ code }) => {
  const app = await openChat(50);
  const { page } = app;
  await send(app, "/ask");
  await page.getByRole("button", { name: "develop" }).click();
  const answer = page.getByRole("textbox", { name: "Your answer" });
  await answer.fill("Friday");
  play(app, { commands: [{ type: "answer", close: { code }, times: 1 }] });
  await answer.press("Enter");
  const retry = page.getByRole("button", { name: /^Retry answer/ });
  await page.getByText("Answer was not delivered: Friday").waitFor();
  await retry.click();
  await endOfReply(app);
  expect(await page.getByRole("alert").count()).toBe(0);
});

const unknownChat = { code: "not_found", error: "There is none.", retryable: false };

test("nothing of an HQ stays on the page when another one answers in its place", async () => {
  const app = await openChat(50);
  const { page } = app;
  await talk(app, "Plans");
  await messageBox(app).fill("half a thought");
  const [robin] = await app.api.agentsList();
  play(app, {
    http: [
      { route: "GET /identity", change: { gatewayId: "another-hq" } },
      { route: "GET /agents", status: 200, body: [{ ...robin, id: "kim", name: "Kim" }] },
      { route: "GET /conversations", change: { items: [] } },
      { route: "GET /conversations/*", status: 404, body: unknownChat },
      { route: "GET /conversations/*/bootstrap", status: 404, body: unknownChat },
    ],
  });
  await app.control.power("resume");
  await page.getByRole("main").getByRole("button", { name: /^Kim/ }).waitFor();
  await row(app, "Kim").waitFor();
  await page.getByText(/^“Plans” was deleted elsewhere/).waitFor();
  await page.getByRole("button", { name: "Dismiss" }).click();
  expect(await page.getByText(/Robin|Plans|not found/).count()).toBe(0);
  expect(await messageBox(app).inputValue()).toBe("");
});
