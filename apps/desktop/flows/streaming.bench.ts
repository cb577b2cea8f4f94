import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { report } from "./support/bench-report.ts";
import { conversation, endOfReply, newChat, send, startChat } from "./support/chat.ts";
import { playTrial } from "./support/hq-trial.ts";
import { busyShareOf, watchBusyShare, watchPace } from "./support/page-pace.ts";

const WORDS_PER_SECOND = 300;

test.each([
  ["A reply of 5,000 words of mixed prose", "/stream 5000", 15],
  ["One code block of 600 lines", "/stream-code 600", 25],
  ["One table of 400 rows", "/stream-table 400", 25],
  ["One list of 500 items", "/stream-list 500", 25],
])("%s", async (what, command, busyGoal) => {
  const app = await startChat(1);
  const { page } = app;
  await page.waitForTimeout(2000);
  await send(app, `${command} ${WORDS_PER_SECOND}`);
  const cancel = page.getByRole("button", { name: "Cancel response" });
  await cancel.waitFor();

  // One after the other: to count frames makes the page draw each of them.
  const endPace = await watchPace(page);
  await page.waitForTimeout(4000);
  const { framesPerSecond } = await endPace();
  const endBusyShare = await watchBusyShare(page);
  await goneFromPage(cancel);
  const busyShare = await endBusyShare();
  // Only a reply that came to its end counts what it used.
  await expect
    .poll(() =>
      conversation(app)
        .getByText(/ in · \S+ out$/)
        .count(),
    )
    .toBe(1);

  report([
    [`${what}: frames a second`, framesPerSecond.toFixed(0), "60"],
    ["  the page's thread is busy", `${(busyShare * 100).toFixed(0)}%`, `under ${busyGoal}%`],
  ]);
});

test("Words after 1,000 tool calls", async () => {
  const app = await startChat(1);
  const { page, home } = app;
  const words = { say: "Plain words that go on. ".repeat(200), wordsPerSecond: 100 };
  // All calls are on the page before the words begin.
  const ask = { question: "Ready?", options: ["Go on"] };
  const reply = (calls: number) => [...manyCalls(calls), { ask }, words];
  const scenarios = { none: reply(0), few: reply(20), many: reply(1000) };
  playTrial(home.data, { scenarios });

  const busyAfter = async (message: keyof typeof scenarios) => {
    await newChat(app);
    await send(app, message);
    await page.getByRole("button", { name: "Go on" }).click({ timeout: 120_000 });
    await page.waitForTimeout(2000);
    const share = await busyShareOf(page, 6);
    await endOfReply(app);
    return share;
  };
  const [none, few, many] = [
    await busyAfter("none"),
    await busyAfter("few"),
    await busyAfter("many"),
  ];
  report([
    [
      "Words after 1,000 tool calls: the thread's work",
      `${(many / none).toFixed(2)} x that after none`,
      "1.1 x",
    ],
    ["  against words after 20 calls, which fill the window", `${(many / few).toFixed(2)} x`, ""],
  ]);
});

const manyCalls = (count: number) =>
  Array.from({ length: count }, (_, part) => {
    const id = `part-${part}`;
    const input = { command: `npm run check -- --only ${id}` };
    return [
      { event: { type: "text_delta", text: `Now part ${part}.` } },
      { event: { type: "tool_use_start", id, name: "bash", input } },
      { event: { type: "tool_result", id, name: "bash", content: "All well\n2 files\n" } },
    ];
  }).flat();

/** Waiting for a role would search the whole page again and again, on the thread that is measured. */
const goneFromPage = (element: Locator): Promise<void> =>
  element.evaluate(async (element) => {
    while (element.isConnected) await new Promise((resolve) => setTimeout(resolve, 100));
  });
