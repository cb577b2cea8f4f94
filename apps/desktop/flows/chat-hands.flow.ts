import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { endOfReply, messageBox, openChat, send } from "./support/chat.ts";
import { button, focusReaches } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

const tabs = ({ page }: RunningApp) => page.getByRole("tab");
const chats = ({ page }: RunningApp, agent: string) =>
  page.getByRole("list", { name: `Chats with ${agent}` });

test("the second half of a double click doesn't press what has come under the pointer", async () => {
  const app = await openChat();
  const { page, home } = app;
  await send(app, "/question");
  await page.getByRole("radio").first().dblclick();
  await page.getByRole("checkbox").first().waitFor();
  expect(await page.getByRole("checkbox", { checked: true }).count()).toBe(0);

  playTrial(home.data, { speed: 0.1 });
  await send(app, "/goal Ship it");
  await button(page, "Pause").click();
  await button(page, "Resume").waitFor();
  await button(page, "Show goal details").click();
  await button(page, "Clear").dblclick();
  await button(page, "Keep").click();
  expect(JSON.stringify(hqRequests(home.data, /^POST .*goal/))).not.toContain("clear");
});

test("one undo takes back what was typed in one go", async () => {
  const app = await openChat();
  await messageBox(app).pressSequentially("Hello there");
  await messageBox(app).press("Control+Z");
  expect(await messageBox(app).inputValue()).toBe("");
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
  await focusOn(sidebar.getByRole("button")).toBe(1);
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
  await messageBox(app).press("Tab");
  await focusReaches(button(page, "Undo"));
  await page.keyboard.press("Enter");
  await focusReaches(messageBox(app));
  await chats(app, "Wren").getByRole("button", { name: "Notes", exact: true }).click();

  await api.agentsRemove(wren.id);
  await page.getByText("Its agent was removed, so it stays archived.").waitFor();
});
