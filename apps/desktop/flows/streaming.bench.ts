import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { report } from "./support/bench-report.ts";
import { conversation, send, startChat } from "./support/chat.ts";
import { watchBusyShare, watchPace } from "./support/page-pace.ts";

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

  const [endPace, endBusyShare] = await Promise.all([watchPace(page), watchBusyShare(page)]);
  await goneFromPage(cancel);
  const [{ framesPerSecond }, busyShare] = await Promise.all([endPace(), endBusyShare()]);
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

/** Waiting for a role would search the whole page again and again, on the thread that is measured. */
const goneFromPage = (element: Locator): Promise<void> =>
  element.evaluate(async (element) => {
    while (element.isConnected) await new Promise((resolve) => setTimeout(resolve, 100));
  });
