import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { conversation, endOfReply, messageBox, newChat, openChat, send } from "./support/chat.ts";
import { button, focusReaches } from "./support/controls.ts";
import { doubleClick } from "./support/hand.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { PACE_MS } from "./support/presses.ts";

const tabs = ({ page }: RunningApp) => page.getByRole("tab");
const chats = ({ page }: RunningApp, agent: string) =>
  page.getByRole("list", { name: `Chats with ${agent}` });

test("the second half of a double click doesn't press what has come under the pointer", async () => {
  const app = await openChat();
  const { page, home } = app;
  await send(app, "/question");
  await doubleClick(page.getByRole("radio").first());
  await page.getByRole("checkbox").first().waitFor();
  expect(await page.getByRole("checkbox", { checked: true }).count()).toBe(0);

  playTrial(home.data, { speed: 0.1 });
  await send(app, "/goal Ship it");
  await button(page, "Pause").click();
  await button(page, "Resume").waitFor();
  await button(page, "Show goal details").click();
  // It has come under the pointer, where it is pressed only once it could be seen.
  await page.waitForTimeout(600);
  await doubleClick(button(page, "Clear"));
  await button(page, "Keep").click();
  expect(JSON.stringify(hqRequests(home.data, /^POST .*goal/))).not.toContain("clear");
});

test("a question has its safe answer where the button was that asked", async () => {
  const app = await openChat();
  await send(app, "Plans");
  await endOfReply(app);
  await button(app.page, "Delete conversation").click();
  await button(app.page, "No").and(app.page.locator(":hover")).waitFor();
});

test("a double click leaves a menu open", async () => {
  const { page } = await openChat();
  await doubleClick(button(page, "Set directory…"));
  await page.getByRole("menuitem", { name: "Change directory…" }).click({ trial: true });
});

test("a button's tooltip makes way for the button that it covers", async () => {
  const { page } = await openChat();
  await button(page, "New conversation").hover();
  await page.getByRole("tooltip", { includeHidden: true }).waitFor({ state: "attached" });
  const below = await button(page, "Delete conversation").boundingBox();
  if (!below) throw new Error("There is no such button");
  const middle = [below.x + below.width / 2, below.y + below.height / 2] as const;
  await page.mouse.move(...middle, { steps: 10 });
  await page.mouse.click(...middle);
  await page.getByText("Delete?").waitFor();
});

test("a finger presses what it sees, not a button that only a mouse brings up", async () => {
  const app = await openChat();
  await send(app, "Plans");
  await tabs(app).getByText("Plans").waitFor();
  await newChat(app);
  // Nothing can be sent before the HQ has made it.
  await tabs(app).getByText("Robin").waitFor();
  await send(app, "Dates");
  await tabs(app).getByText("Dates").waitFor();
  const shownTabs = () => tabs(app).evaluateAll((all) => all.map((tab) => tab.ariaSelected));

  await touch(button(app.page, "Close Plans"));
  await expect.poll(shownTabs).toEqual(["true", "false"]);
  // Where "Archive chat" appears.
  await touch(chats(app, "Robin").getByTitle("Dates"), 0.83);
  await expect.poll(shownTabs).toEqual(["false", "true"]);
});

test("selected text can be dragged into the message box", async () => {
  const app = await openChat();
  const { page } = app;
  await send(app, "Dragged");
  await endOfReply(app);
  const middleOf = async (element: Locator) => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await element.boundingBox()) ?? {};
    return [x + width / 2, y + height / 2] as const;
  };
  const word = conversation(app).getByText("Dragged", { exact: true });
  await doubleClick(word);
  await page.mouse.move(...(await middleOf(word)));
  await page.mouse.down();
  await page.mouse.move(...(await middleOf(messageBox(app))), { steps: 10 });
  await page.mouse.up();
  await expect.poll(() => messageBox(app).inputValue()).toBe("Dragged");
});

test("what is written goes to the message box, at its caret, after a copy and a click on what is on show", async () => {
  const app = await openChat();
  const { page } = app;
  const box = messageBox(app);
  await send(app, "Plans");
  await tabs(app).getByText("Plans").waitFor();
  await endOfReply(app);
  const row = chats(app, "Robin").getByRole("button", { name: "Plans", exact: true });

  await page.keyboard.type("<>", { delay: 30 });
  await page.keyboard.press("ArrowLeft");
  await newChat(app);
  await tabs(app).getByText("Robin").waitFor();
  await tabs(app).getByText("Plans").click();
  await page.keyboard.type("1", { delay: 30 });
  await expect.poll(() => box.inputValue()).toBe("<1>");

  await doubleClick(conversation(app).getByText("Plans", { exact: true }));
  await page.keyboard.press("Control+C");
  await page.keyboard.press("Control+V");
  await expect.poll(() => box.inputValue()).toBe("<1Plans>");
  const reply = conversation(app).getByText("You wrote");
  await reply.hover();
  await button(page, /^Copy message/)
    .last()
    .click();
  await page.keyboard.type("2 3", { delay: 30 });
  await tabs(app).getByText("Plans").click();
  await page.keyboard.type("4", { delay: 30 });
  await row.click();
  await page.keyboard.type("5", { delay: 30 });
  expect(await box.inputValue()).toBe("<1Plans2 345>");
});

test("one undo takes back what was typed in one go", async () => {
  const app = await openChat();
  await messageBox(app).pressSequentially("Hello there");
  await messageBox(app).press("Control+Z");
  expect(await messageBox(app).inputValue()).toBe("");
});

test("Shift+Tab breaks the line at the caret, as if it was typed", async () => {
  const app = await openChat();
  await messageBox(app).pressSequentially("Hello there");
  await messageBox(app).press("Control+ArrowLeft");
  await messageBox(app).press("Shift+Tab");
  await messageBox(app).pressSequentially("all ");
  expect(await messageBox(app).inputValue()).toBe("Hello \nall there");
  for (const _ of "all") await messageBox(app).press("Control+Z");
  expect(await messageBox(app).inputValue()).toBe("");
});

test("undo and redo go through what was typed before a message left, and after", async () => {
  const app = await openChat();
  await send(app, "Hello");
  await endOfReply(app);
  await app.page.keyboard.type("one two");
  const seen: string[] = [];
  // Another redo is not asserted: Chromium 156 forgets what was typed into a box that it had emptied.
  for (const keys of ["Control+z", "Control+z", "Control+Shift+z"]) {
    await app.page.keyboard.press(keys);
    seen.push(await messageBox(app).inputValue());
  }
  expect(seen).toEqual(["", "Hello", ""]);
});

test("the keyboard keeps a place when the control that had it goes", async () => {
  const app = await openChat();
  const { page, home } = app;
  const focusOn = (control: Locator) =>
    expect.poll(() => control.and(page.locator(":focus")).count());

  await send(app, "/wait 600");
  await button(page, "Cancel response").press("Enter");
  await endOfReply(app);
  await focusOn(messageBox(app)).toBe(1);

  playTrial(home.data, { http: [{ route: "PATCH /conversations/*", delayMs: 300 }] });
  await button(page, "Effort: Default").press("Enter");
  await page.getByRole("option", { name: "Low" }).press("Enter");
  await page.getByText("Effort set to Low").waitFor();
  await focusOn(button(page, "Effort: Low")).toBe(1);

  const sidebar = page.getByRole("navigation");
  const row = sidebar.getByTitle(/^Wait/);
  await row.focus();
  await button(page, "Archive chat").press("Enter");
  await row.waitFor({ state: "detached" });
  await focusOn(sidebar.getByRole("listitem")).toBe(1);
});

test("the button that pauses a goal gets the focus back to go on", async () => {
  const app = await openChat(0.1);
  await send(app, "/goal Ship it");
  await button(app.page, "Pause").press("Enter");
  await focusReaches(button(app.page, "Resume"));
});

test("one area knows what another has done, and the keyboard reaches what stands for a moment", async () => {
  const app = await openChat();
  const { page, api } = app;
  await page.getByRole("img", { name: / · connected$/ }).waitFor();
  await send(app, "Plans");
  await tabs(app).getByText("Plans").waitFor();
  await endOfReply(app);
  const wren = await api.agentsCreate({ name: "Wren", model: "", systemPrompt: "", tools: [] });
  await button(page, "Wren").focus();
  await button(page, "New chat with Wren").press("Enter");
  await tabs(app).getByText("Wren").waitFor();
  await send(app, "Notes");
  await tabs(app).getByText("Notes").waitFor();
  await endOfReply(app);

  await messageBox(app).press("Shift+Tab");
  await focusReaches(button(page, "Choose image attachments"));
  await messageBox(app).press("Control+Shift+A");
  await button(page, "Undo").waitFor();
  // The next chat's message box takes the keyboard once more when it is drawn.
  await page.waitForTimeout(PACE_MS);
  await messageBox(app).press("Tab");
  await focusReaches(button(page, "Undo"));
  await page.keyboard.press("Enter");
  await focusReaches(messageBox(app));
  await chats(app, "Wren").getByRole("button", { name: "Notes", exact: true }).click();

  await api.agentsRemove(wren.id);
  await page.getByText("Its agent was removed, so it stays archived.").waitFor();
});

async function touch(control: Locator, acrossIt = 0.5): Promise<void> {
  const box = await control.boundingBox();
  if (!box) throw new Error(`${control} isn't there`);
  const page = control.page();
  const input = await page.context().newCDPSession(page);
  await input.send("Emulation.setTouchEmulationEnabled", { enabled: true });
  // A screen that takes touches does so before the first one.
  await page.waitForTimeout(200);
  const finger = { x: box.x + box.width * acrossIt, y: box.y + box.height / 2 };
  await input.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [finger] });
  await input.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  await input.detach();
}
