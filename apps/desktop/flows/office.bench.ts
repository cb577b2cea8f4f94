import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { report } from "./support/bench-report.ts";
import { character, giveWork, hireUpTo, openOffice, startWithRobin } from "./support/office.ts";
import { busyShareOf, watchPace } from "./support/page-pace.ts";

const AGENTS = 50;
const STREAMING = 10;
const WORDS_PER_SECOND = 50;
const SECONDS = 20;

test("the office", async () => {
  const app = await startWithRobin({ knowsVisibility: true });
  const { page, control } = app;
  const agents = await hireUpTo(app, AGENTS);
  const ticksInTwoSeconds = await countTicks(page);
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

  expect(await ticksInTwoSeconds()).toBeGreaterThan(0);
  await page.emulateMedia({ reducedMotion: "reduce" });
  const reduced = await ticksInTwoSeconds();
  await page.emulateMedia({ reducedMotion: "no-preference" });
  expect(await ticksInTwoSeconds()).toBeGreaterThan(0);
  await control.minimizeWindow();
  await expect.poll(() => page.evaluate(() => document.hidden)).toBe(true);
  const hidden = await ticksInTwoSeconds();
  await page.getByText(`${AGENTS} agents · ${STREAMING} working`).waitFor();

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

/** Counts the beats of every fast interval that the page sets from now on. */
async function countTicks(page: Page): Promise<() => Promise<number>> {
  const counter = await page.evaluateHandle(() => {
    const counter = { ticks: 0 };
    const every = window.setInterval.bind(window);
    const counting = (beat: () => void, ms: number) =>
      every(() => {
        if (ms < 1000) counter.ticks += 1;
        beat();
      }, ms);
    Object.assign(window, { setInterval: counting });
    return counter;
  });
  const read = () => counter.evaluate(({ ticks }) => ticks);
  return async () => {
    await page.waitForTimeout(500);
    const before = await read();
    await page.waitForTimeout(2000);
    return (await read()) - before;
  };
}
