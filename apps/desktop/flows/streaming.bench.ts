import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { report } from "./support/bench-report.ts";
import { conversation, endOfReply, newChat, send, startChat } from "./support/chat.ts";
import { button } from "./support/controls.ts";
import { NOTICED_MS } from "./support/hand.ts";
import { playTrial } from "./support/hq-trial.ts";
import { busyShareOf, memoryOf, watchBusyShare, watchPace } from "./support/page-pace.ts";
import { median } from "./support/start-time.ts";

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
  await cancel.evaluate(untilGone);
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
  const text = "Plain words that go on. ".repeat(200);
  const words = { say: text, wordsPerSecond: 100 };
  // What comes before the words is on the page when they begin.
  const ask = { question: "Ready?", options: ["Go on"] };
  const scenarios = {
    nothing: [{ ask }, words],
    words: [{ say: text, wordsPerSecond: 2000 }, { ask }, words],
    calls: [...manyCalls(1000), { ask }, words],
  };
  playTrial(home.data, { scenarios });

  const busyAfter = async (before: string) => {
    // Its row goes once the last question is answered, and those below it move up.
    await button(page, /^Needs you/).waitFor({ state: "detached" });
    await newChat(app);
    await send(app, before);
    // Found before the words, and by its text: a search by role asks for styles that the browser
    // then keeps.
    const answer = await page.waitForFunction(
      () =>
        [...document.querySelectorAll("button")].findLast(
          ({ textContent }) => textContent === "Go on",
        ),
      null,
      { polling: 250, timeout: 120_000 },
    );
    // What the chat before left behind is no work of these words.
    await memoryOf(page);
    // A press on what has only just slid there does nothing.
    await sleep(NOTICED_MS);
    await answer.asElement()?.click();
    // The words take ten.
    const share = await busyShareOf(page, 9);
    await endOfReply(app);
    return share;
  };
  const shares = { nothing: [] as number[], words: [] as number[], calls: [] as number[] };
  // In turns, so that all three meet the same computer.
  const order = ["nothing", "words", "calls"] as const;
  for (let round = 0; round < 6; round += 1) {
    for (const before of round % 2 === 0 ? order : order.toReversed()) {
      shares[before].push(await busyAfter(before));
    }
  }
  const against = (before: keyof typeof shares) =>
    (median(shares.calls) / median(shares[before])).toFixed(2);
  report([
    [
      "Words after 1,000 tool calls: the thread's work",
      `${against("words")} x that after as many words as fill the window`,
      "1.1 x",
    ],
    ["  against the first words, which needn't scroll", `${against("nothing")} x`, ""],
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
const untilGone = async (element: Node): Promise<void> => {
  while (element.isConnected) await new Promise((resolve) => setTimeout(resolve, 100));
};
