import { globSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { seedFolder } from "../../../hq/src/seed/seed-folder.ts";
import { type AppHome, startApp } from "../support/app.ts";
import { send } from "../support/chat.ts";
import { endHqs } from "../support/hq-processes.ts";

const MESSAGES = 5000;
const WORDS = 20_000;
const WORDS_PER_SECOND = 300;

test("speed", async () => {
  const home = await homeWithLongChat();

  const began = performance.now();
  const app = await startApp({ home });
  const { page } = app;
  const chat = page.getByRole("main").getByRole("button", { name: /\(1\)/ });
  await chat.waitFor();
  const start = performance.now() - began;

  const opening = await timeToOpen(chat);
  await send(app, `/stream ${WORDS} ${WORDS_PER_SECOND}`);
  const running = page.getByRole("button", { name: "Cancel response" });
  await running.waitFor();
  const endFrames = await watchFrames(page);
  await running.waitFor({ state: "detached", timeout: 2000 * (WORDS / WORDS_PER_SECOND) });
  const { framesPerSecond, longestTask } = await endFrames();

  const memory = await usedMemory(page);

  const figures = [
    ["From the start to a usable chat", `${Math.round(start)} ms`],
    [`Opening a conversation with ${MESSAGES} messages`, `${Math.round(opening)} ms`],
    [`A reply of ${WORDS} words, ${WORDS_PER_SECOND} a second`, ""],
    ["  frames a second", framesPerSecond.toFixed(1)],
    ["  longest task", `${Math.round(longestTask)} ms`],
    ["  memory of the page at its end", `${Math.round(memory)} MB`],
  ] as const;
  console.log(figures.map(([name, figure]) => name.padEnd(48) + figure.padStart(8)).join("\n"));
});

/** An installation whose HQ has one long conversation. */
async function homeWithLongChat(): Promise<AppHome> {
  const app = await startApp({ settings: { setupCompletedAt: "2026-01-01T00:00:00Z" } });
  await expect.poll(() => app.api.gatewayGetStatus()).toBe("healthy");
  await app.end();
  await endHqs(app.home.data);
  const [dataDir = ""] = globSync(join(app.home.data, "orvanta/*"));
  // The system lets go of the ended HQ's files a moment later.
  await vi.waitFor(() => seedFolder({ dataDir, agents: 1, conversations: 1, messages: MESSAGES }));
  return app.home;
}

/** From the click to the frame that shows the newest message. */
const timeToOpen = (chat: Locator): Promise<number> =>
  chat.evaluate(async (row: HTMLElement) => {
    const began = performance.now();
    row.click();
    const isOpen = () => document.querySelector("[aria-label=Conversation] [data-selectable]");
    while (!isOpen()) await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    return performance.now() - began;
  });

interface Frames {
  readonly framesPerSecond: number;
  readonly longestTask: number;
}

/** Counts the page's frames until the answered function is called. */
async function watchFrames(page: Page): Promise<() => Promise<Frames>> {
  const watch = await page.evaluateHandle(() => {
    const began = performance.now();
    let frames = 0;
    let longestTask = 0;
    const count = () => {
      frames += 1;
      requestAnimationFrame(count);
    };
    requestAnimationFrame(count);
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longestTask = Math.max(longestTask, duration);
    }).observe({ type: "longtask" });
    return () => ({ framesPerSecond: (frames * 1000) / (performance.now() - began), longestTask });
  });
  return () => watch.evaluate((end) => end());
}

async function usedMemory(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  return usedSize / 1_000_000;
}
