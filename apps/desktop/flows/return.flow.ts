import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { seedFolder } from "../../hq/src/seed/seed-folder.ts";
import type { RoutineRequest } from "../src/shared/work.ts";
import { homeWithHq, type RunningApp, startApp } from "./support/app.ts";
import { conversation, endOfReply, send, startChat } from "./support/chat.ts";
import { button } from "./support/controls.ts";
import { playTrial } from "./support/hq-trial.ts";
import { atRest } from "./support/inspection.ts";
import { reloaded, shared } from "./support/shared.ts";
import { sidebar } from "./support/work.ts";

const HOUR_MS = 3_600_000;

const tabs = ({ page }: RunningApp) => page.getByRole("tab");
const chats = ({ page }: RunningApp, agent: string) =>
  page.getByRole("list", { name: `Chats with ${agent}` });

test("after a night everything stands where it was, and what ended meanwhile is marked", async () => {
  const app = await startChat();
  const { page, api, home } = app;
  await send(app, "Plans");
  await endOfReply(app);
  const [robin] = await api.agentsList();
  if (!robin) throw new Error("There is no agent");
  const hourly: Omit<RoutineRequest, "title" | "destination" | "notify"> = {
    instructions: "Look around.",
    schedule: { kind: "interval", everyMinutes: 60 },
  };
  const watch = await api.routineCreate(robin.id, {
    ...hourly,
    title: "Watch",
    destination: "main_chat",
    notify: "with_updates",
  });
  await api.routineCreate(robin.id, {
    ...hourly,
    title: "Brief",
    destination: "new_chat_each_run",
    notify: "always",
  });
  // To its first run everything is news.
  await api.routineRun(watch.id);
  await chats(app, "Robin")
    .getByRole("button", { name: /^Watch/ })
    .click();
  await conversation(app).getByText("taken care of it").waitFor();
  await button(page, /^Robin/).focus();
  await button(page, "New chat with Robin").press("Enter");
  await tabs(app).nth(2).waitFor();
  await send(app, "Notes");
  await endOfReply(app);
  await api.agentsCreate({ name: "Wren", model: "", systemPrompt: "", tools: [] });
  await button(page, "Wren").click();
  await chats(app, "Wren").waitFor({ state: "attached" });
  await sleep(1000);
  await app.end();

  playTrial(home.data, { speed: 50, clockAheadMs: HOUR_MS + 60_000 });
  await sleep(5000);
  const again = await startApp({ home });
  await chats(again, "Robin")
    .getByRole("button", { name: /^Brief.* Unread$/ })
    .waitFor();
  expect(await tabs(again).allTextContents()).toEqual(["Plans", "Watch", "Notes"]);
  expect(await tabs(again).nth(2).getAttribute("aria-selected")).toBe("true");
  await conversation(again).getByText("You wrote: “Notes”.").waitFor();
  await chats(again, "Wren").waitFor({ state: "attached" });
  expect(await again.page.getByText("Unread").count()).toBe(1);
});

const openAfterMonths = shared(async () => {
  const { home, hqFolder } = await homeWithHq();
  const chats = { conversations: 160, messages: 640, questions: 12 };
  seedFolder({ dataDir: hqFolder, agents: 1, ...chats });
  return startApp({ home });
}, reloaded);

test("a chat from months ago is found, however it is spelled", async () => {
  const app = await openAfterMonths();
  const { page } = app;
  // What an agent did a moment before the first start may be unread.
  await button(sidebar(app), /^Robin/).click();
  await button(page, "Show all (50+)").waitFor();
  await button(page, "Browse conversations").click();
  await page.getByRole("combobox").fill("SÜMMARISE the löng mail from the (160)");
  await page.getByRole("option", { name: /\(160\)/ }).click();
  await conversation(app).waitFor();
});

test("whoever answers one of many questions in its chat comes back to the next one", async () => {
  const app = await openAfterMonths();
  const { page } = app;
  await button(page, "Needs you, 12 items").click();
  const fifth = page.getByRole("list", { name: "Needs you" }).locator("> li").nth(4);
  await fifth.getByRole("radio").first().waitFor({ state: "attached" });
  await fifth.evaluate((card) => card.scrollIntoView());
  await atRest(page);
  const { y: place = 0 } = (await fifth.boundingBox()) ?? {};

  await button(fifth, "Open chat").click();
  await conversation(app).getByRole("radio", { name: "One page" }).click();
  await button(conversation(app), "Submit").click();
  await button(page, "Needs you, 11 items").click();
  await fifth.getByRole("radio").first().waitFor();
  await atRest(page);
  // Within 50 pixels, as the cards above it get their questions.
  expect((await fifth.boundingBox())?.y).toBeCloseTo(place, -2);
});
