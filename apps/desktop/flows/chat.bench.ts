import { globSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { test, vi } from "vitest";
import { seedFolder } from "../../hq/src/seed/seed-folder.ts";
import { AFTER_SETUP, type AppHome, startApp } from "./support/app.ts";
import { report } from "./support/bench-report.ts";
import { conversation, endOfReply, send } from "./support/chat.ts";
import { mainButton } from "./support/controls.ts";
import { endHqs } from "./support/hq-processes.ts";
import { memoryOf, watchPace } from "./support/page-pace.ts";

const MESSAGES = 5_000;
const WORDS = 20_000;
const WORDS_PER_SECOND = 300;

test("the chat", async () => {
  const home = await homeWithLongChat();

  const started = performance.now();
  const app = await startApp({ home });
  const { page } = app;
  await recentChat(page).waitFor();
  const start = performance.now() - started;
  const opening = await openRecentChat(page);

  await page.waitForTimeout(2000);
  const endWatch = await watchPace(page);
  await send(app, `/stream ${WORDS} ${WORDS_PER_SECOND}`);
  await conversation(app)
    .getByText(/^\S+ in · \S+ out$/)
    .last()
    .waitFor();
  await page.getByRole("button", { name: "Cancel response" }).waitFor();
  page.setDefaultTimeout(240_000);
  await endOfReply(app);
  const { framesPerSecond, longestTask } = await endWatch();
  const memory = await memoryOf(page);

  await page.keyboard.press("Control+w");
  await page.reload();
  const openingAgain = await openRecentChat(page);

  report([
    ["From the start to a usable chat", `${(start / 1000).toFixed(1)} s`, ""],
    [`Opening a chat of ${MESSAGES} messages`, `${opening.toFixed(0)} ms`, "300 ms"],
    [`A reply of ${WORDS} words into it: frames a second`, framesPerSecond.toFixed(0), "60"],
    ["  its longest task", longestTask ? `${longestTask} ms` : "under 50 ms", "50 ms"],
    ["  memory in use afterwards", `${memory.toFixed(0)} MB`, ""],
    ["Opening the chat again, with that reply", `${openingAgain.toFixed(0)} ms`, "300 ms"],
  ]);
});

const recentChat = (page: Page) => page.getByRole("main").getByRole("button", { name: / ago$/ });

/** Milliseconds from the click to the frame that shows the messages. */
async function openRecentChat(page: Page): Promise<number> {
  await recentChat(page).waitFor();
  await page.waitForTimeout(2000);
  return recentChat(page).evaluate(async (chat: HTMLElement) => {
    const clicked = performance.now();
    const isShown = () => document.querySelector("[aria-label=Conversation] [data-selectable]");
    const nextFrame = () => new Promise(requestAnimationFrame);
    chat.click();
    while (!isShown()) await nextFrame();
    // The frame that holds it has been drawn when the next one begins.
    await nextFrame();
    return performance.now() - clicked;
  });
}

/** An installation whose HQ holds one long conversation. */
async function homeWithLongChat(): Promise<AppHome> {
  const { page, home, end } = await startApp({ settings: AFTER_SETUP });
  await mainButton(page, /^Robin/).waitFor();
  await end();
  await endHqs(home.data);
  const [database = ""] = globSync(join(home.data, "orvanta/*/hq.db"));
  const folder = { dataDir: dirname(database), agents: 1, conversations: 1, messages: MESSAGES };
  // A process that ends lets go of its files last.
  await vi.waitFor(() => seedFolder(folder));
  return home;
}
