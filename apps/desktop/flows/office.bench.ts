import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { report } from "./support/bench-report.ts";
import { character, giveWork, hireUpTo, openOffice, openWithRobin } from "./support/office.ts";
import { busyShareOf, watchPace } from "./support/page-pace.ts";

const AGENTS = 50;
const STREAMING = 10;
const WORDS_PER_SECOND = 50;
const SECONDS = 20;

test("the office", async () => {
  const app = await openWithRobin();
  const { page } = app;
  const agents = await hireUpTo(app, AGENTS);
  await countTicks(page);
  await openOffice(app);

  // At rest there are always some on their way to the pantry.
  await page.locator("[data-activity=at_pantry]").first().waitFor({ timeout: 60_000 });
  const resting = await busyShareOf(page, SECONDS);

  const stream = `/stream ${4 * SECONDS * WORDS_PER_SECOND} ${WORDS_PER_SECOND}`;
  for (const agentId of agents.slice(0, STREAMING)) await giveWork(app, agentId, stream);
  await character(app, /, Replying/)
    .nth(7)
    .waitFor();
  const endWatch = await watchPace(page);
  await page.waitForTimeout(SECONDS * 1000);
  const { framesPerSecond, longestTask } = await endWatch();

  expect(await ticksInTwoSeconds(page)).toBeGreaterThan(0);
  await page.emulateMedia({ reducedMotion: "reduce" });
  const reduced = await ticksInTwoSeconds(page);
  await page.emulateMedia({ reducedMotion: "no-preference" });
  expect(await ticksInTwoSeconds(page)).toBeGreaterThan(0);
  await page.getByText(`${AGENTS} agents · ${STREAMING} working`).waitFor();
  const hidden = await ticksWhileHidden(app);

  report([
    [
      `An office of ${AGENTS} agents, ${STREAMING} streaming: frames a second`,
      framesPerSecond.toFixed(0),
      "60",
    ],
    ["  its longest task", longestTask ? `${longestTask} ms` : "under 50 ms", "50 ms"],
    ["  ticks with reduced motion", `${reduced}`, "0"],
    ["  ticks in a hidden window", `${hidden}`, "0"],
    ["The same office at rest: the page's thread is busy", `${(resting * 100).toFixed(1)}%`, "3%"],
  ]);
});

/** In the page. */
declare const ticks: { seen: number; hidden: number; visibilityChanges: number };

/** Counts the beats of every fast interval that the page sets from now on. */
function countTicks(page: Page): Promise<void> {
  return page.evaluate(() => {
    const ticks = { seen: 0, hidden: 0, visibilityChanges: 0 };
    const every = window.setInterval.bind(window);
    const counting = (beat: () => void, ms: number) =>
      every(() => {
        if (ms < 1000) ticks[document.hidden ? "hidden" : "seen"] += 1;
        beat();
      }, ms);
    document.addEventListener("visibilitychange", () => {
      ticks.visibilityChanges += 1;
    });
    Object.assign(window, { ticks, setInterval: counting });
  });
}

async function ticksInTwoSeconds(page: Page): Promise<number> {
  await sleep(500);
  const before = await page.evaluate(() => ticks.seen);
  await sleep(2000);
  return (await page.evaluate(() => ticks.seen)) - before;
}

/** Playwright keeps every page awake, so it has to leave for that time. */
async function ticksWhileHidden({ page, control }: RunningApp): Promise<number> {
  await page.context().browser()?.close();
  await control.minimizeWindow();
  await sleep(4000);
  await control.restoreWindow();
  const browser = await chromium.connectOverCDP(await control.devtools());
  const office = browser
    .contexts()[0]
    ?.pages()
    .find((one) => one.url().endsWith("/office"));
  const counted = await office?.evaluate(() => ticks);
  expect(counted?.visibilityChanges).toBeGreaterThan(0);
  return counted?.hidden ?? Number.NaN;
}
