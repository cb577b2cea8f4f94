import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { endOfReply, messageBox, newChat, openChat, send, unsent } from "./support/chat.ts";
import { button } from "./support/controls.ts";
import { NOTICED_MS, pressAt, spotOf } from "./support/hand.ts";
import { playTrial } from "./support/hq-trial.ts";
import { type List, NAMES, testLists } from "./support/lists.ts";

const DOT = {
  name: "dot.png",
  mimeType: "image/png",
  buffer: Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  ),
};

/** So many pictures, each from another file. */
async function choosePictures({ page }: RunningApp, by: string, count = 1): Promise<void> {
  const chooser = page.waitForEvent("filechooser");
  await button(page, by).click();
  const files = Array.from({ length: count }, (_, at) => ({
    ...DOT,
    buffer: Buffer.concat([DOT.buffer, Buffer.of(at)]),
  }));
  await (await chooser).setFiles(files);
}

const sources = (pictures: Locator): Promise<string[]> =>
  pictures.evaluateAll((all) => all.map((one) => (one as HTMLImageElement).src));

const chatOnShow = ({ page }: RunningApp) =>
  new URLSearchParams(page.url().split("?")[1]).get("conversationId") ?? "";

const followUps = async (app: RunningApp) =>
  (await app.api.chatGetInitialState({ id: chatOnShow(app), origin: "gateway" })).pendingInputs;

/** For a new chat, while the one on show may go on for an hour. */
async function leaveReply(app: RunningApp): Promise<void> {
  await newChat(app);
  await button(app.page, "Cancel response").waitFor({ state: "detached" });
}

const FOLLOW_UPS: List = {
  fill: async (app) => {
    await leaveReply(app);
    playTrial(app.home.data, { speed: 1 });
    await send(app, "/wait 3600");
    await button(app.page, "Cancel response").waitFor();
    for (const name of NAMES) await send(app, `then ${name}`);
    await app.page.getByText("Follow-ups (5)").waitFor();
  },
  open: async () => {},
  controls: (page) => button(page, /^Remove Follow Up/),
  held: async (app) => (await followUps(app)).map(({ text }) => text ?? ""),
};

async function writeChats(app: RunningApp): Promise<void> {
  for (const name of NAMES) {
    await newChat(app);
    await send(app, name);
    await endOfReply(app);
    // The HQ names it after that.
    await app.page.getByRole("tab", { name }).waitFor();
  }
}

testLists("the tabs and the sidebar", {
  "open tabs": {
    fill: writeChats,
    open: async () => {},
    controls: (page) => button(page, /^Close a\d/i),
    closesUp: true,
    held: ({ page }) => page.getByRole("tab", { name: /^a\d/i }).allInnerTexts(),
  },
  "the sidebar's chats": {
    fill: async () => {},
    open: async () => {},
    folds: (page) => button(page, /^a\d/i),
    controls: (page) => button(page, "Archive chat"),
    held: async ({ api }) =>
      (await api.chatListConversations()).items
        .filter(({ archivedAt, lastSeq }) => !archivedAt && lastSeq > 0)
        .map(({ id }) => id),
  },
  "archived chats": {
    fill: async ({ api }) => {
      for (const { id, archivedAt } of (await api.chatListConversations()).items) {
        if (!archivedAt) await api.chatArchiveConversation({ id, origin: "gateway" });
      }
    },
    open: ({ page }) => button(page, /^Archived /).click(),
    folds: (page) => page.getByRole("list", { name: /^Archived/ }).getByTitle(/^a\d/i),
    controls: (page) => button(page, "Restore chat"),
    held: async ({ api }) =>
      (await api.chatListConversations()).items
        .filter(({ archivedAt }) => archivedAt)
        .map(({ id }) => id),
  },
});

testLists("a chat", {
  "pictures of a message": {
    fill: async (app) => choosePictures(app, "Choose image attachments", 5),
    open: async () => {},
    controls: (page) => button(page, /^Remove attachment/),
    isInMessageBox: true,
    held: ({ page }) => sources(page.getByRole("img", { name: /^Attachment / })),
  },
  "a chat's follow-ups": FOLLOW_UPS,
  "pictures of a follow-up": {
    fill: async (app) => {
      await leaveReply(app);
      playTrial(app.home.data, { speed: 1 });
      await send(app, "/wait 3600");
      await button(app.page, "Cancel response").waitFor();
      await send(app, "then this");
    },
    open: async (app) => {
      await button(app.page, /^Edit Follow Up/).click();
      await choosePictures(app, "Attach images to Follow Up", 5);
    },
    controls: (page) => button(page, /^Remove editor attachment/),
    held: ({ page }) => sources(page.getByRole("img", { name: /^Editor attachment / })),
  },
  "unsent messages": {
    fill: async (app) => {
      await leaveReply(app);
      playTrial(app.home.data, { speed: 1 });
      await send(app, "/wait 3600");
      await button(app.page, "Cancel response").waitFor();
      await send(app, "then this");
      await app.page.getByText("Follow-ups (1)").waitFor();
      await button(app.page, "Cancel response").click();
      await button(app.page, "Resume Follow Ups").waitFor();
      for (const name of NAMES) {
        await messageBox(app).fill(name);
        await messageBox(app).press("Enter");
      }
      await expect.poll(() => unsent(app).getByRole("listitem").count()).toBe(5);
    },
    open: async () => {},
    controls: (page) => button(page, "Discard message"),
    held: (app) => unsent(app).getByRole("listitem").getByText(/^a\d$/).allInnerTexts(),
  },
  "sub-agents": {
    fill: async (app) => {
      const subagents = NAMES.map((name) => ({
        name,
        type: "worker",
        description: "It",
        steps: [{ waitMs: 3_600_000 }],
        report: "",
      }));
      await leaveReply(app);
      playTrial(app.home.data, { speed: 1, scenarios: { Delegate: [{ subagents }] } });
      await send(app, "Delegate");
      await button(app.page, "Toggle sub-agent panel").click();
      await expect.poll(() => button(app.page, "Stop").count()).toBe(5);
    },
    open: async () => {},
    controls: (page) => button(page, "Stop"),
    held: async (app) =>
      (await app.api.subagentsList(chatOnShow(app)))
        .filter(({ status }) => status === "running")
        .map(({ name }) => name),
  },
});

/** Runs in the page. */
async function whenMoved(element: Element): Promise<void> {
  const { top } = element.getBoundingClientRect();
  while (element.getBoundingClientRect().top === top) await new Promise(requestAnimationFrame);
}

test("who sets out as a list changes elsewhere presses what was there, or nothing", async () => {
  const app = await openChat(50);
  const { page, api } = app;
  const { fill, controls, held } = FOLLOW_UPS;
  await fill(app);
  await page.mouse.move(30, 30);
  for (const hasClosedUp of [false, true]) {
    await sleep(2 * NOTICED_MS);
    const left = (await held(app)).slice(0, -1);
    const aim = controls(page).nth(1);
    const spot = await spotOf(aim);
    const moved = aim.evaluate(whenMoved);
    const [chat] = (await api.chatListConversations()).items;
    const last = (await followUps(app)).at(-1);
    if (!chat || !last) return expect.unreachable();
    const { inputId, revision } = last;
    const ref = { id: chat.id, origin: "gateway" } as const;
    await api.chatRemoveFollowUp(ref, crypto.randomUUID(), inputId, revision);
    const row = page.getByRole("listitem").getByText(last.text ?? "");
    await row.waitFor({ state: "detached" });
    if (hasClosedUp) await moved;
    await pressAt(page, spot);
    await sleep(NOTICED_MS);
    expect([left, left.toSpliced(1, 1)]).toContainEqual(await held(app));
    await page.mouse.move(30, 30);
  }
});

test("the chats to choose from stay under the pointer", async () => {
  const app = await openChat(50);
  const { page, api } = app;
  await writeChats(app);
  await button(page, "Browse conversations").click();
  const chat = page.getByRole("option", { name: /^a/i }).nth(1);
  await chat.hover();
  const title = await chat.locator("[title]").getAttribute("title");
  const spot = await spotOf(button(page, `Delete ${title}`));
  const [newest] = (await api.chatListConversations()).items;
  if (!newest) return expect.unreachable();
  await api.chatDeleteConversation({ id: newest.id, origin: "gateway" }, newest.revision);
  await expect.poll(() => page.getByRole("option", { name: /^a/i }).count()).toBe(4);
  await pressAt(page, spot);
  await page.getByText(`Delete "${title}"?`).waitFor();
});

test("what lies below a list stays while the hand goes there from a row that went", async () => {
  const app = await openChat(50);
  const { page } = app;
  await send(app, "Plans");
  await endOfReply(app);
  await newChat(app);
  await page.getByRole("navigation").getByTitle("Plans", { exact: true }).hover();
  await pressAt(page, await spotOf(button(page, "Archive chat").and(page.locator(":visible"))));
  const archived = button(page, /^Archived/);
  await archived.waitFor();
  await sleep(NOTICED_MS);
  await pressAt(page, await spotOf(archived));
  await archived.and(page.locator("[aria-expanded=true]")).waitFor();
});

test("words follow a chosen picture, in the message box and in a queued message", async () => {
  const app = await openChat(1);
  const { page } = app;
  await send(app, "/wait 3600");
  await button(page, "Cancel response").waitFor();
  await send(app, "then this");
  await button(page, /^Edit Follow Up/).click();
  await choosePictures(app, "Attach images to Follow Up");
  await page.getByRole("img", { name: "Editor attachment 1" }).waitFor();
  await page.keyboard.type(" and that");
  const editor = page.getByRole("textbox", { name: /^Edit Follow Up text/ });
  expect(await editor.inputValue()).toBe("then this and that");

  await choosePictures(app, "Choose image attachments");
  await page.getByRole("img", { name: "Attachment 1", exact: true }).waitFor();
  await page.keyboard.type("What is this?");
  expect(await messageBox(app).inputValue()).toBe("What is this?");
});
