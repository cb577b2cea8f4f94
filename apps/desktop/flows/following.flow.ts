import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { conversation, endOfReply, messageBox, openChat, send } from "./support/chat.ts";
import { playTrial } from "./support/hq-trial.ts";

const toEnd = (app: RunningApp): Promise<number> =>
  conversation(app).evaluate((box) => Math.abs(box.scrollTop));

/** Where the first paragraph in sight stands in the window; later the same one. */
async function watchReadersLine(app: RunningApp) {
  const line = await conversation(app).evaluateHandle((box) => {
    const { top } = box.getBoundingClientRect();
    const lines = [...box.querySelectorAll("p")];
    return lines.find((one) => one.getBoundingClientRect().bottom > top);
  });
  return () => line.evaluate((one) => Math.round(one?.getBoundingClientRect().top ?? Number.NaN));
}

const sentences = (count: number) =>
  Array.from({ length: count }, (_, n) => `Line ${n}: ${"some more words ".repeat(12)}`).join(
    "\n\n",
  );

test("the chat keeps its end while the parts below it grow and shrink as a reply begins", async () => {
  const app = await openChat();
  const { home } = app;
  // The box shrinks from so many lines to one, in the moment in which the message comes above it.
  const messages = [1, 9, 3, 14].map((lines) => `Go${"\non".repeat(lines)}`);
  const reply = [{ say: sentences(12), wordsPerSecond: 600 }];
  const scenarios = Object.fromEntries(messages.map((message) => [message, reply]));
  playTrial(home.data, { speed: 1, scenarios });

  for (const [index, message] of messages.entries()) {
    await send(app, message);
    const ends = conversation(app).getByText("Line 11:");
    await expect.poll(() => ends.count()).toBe(index + 1);
    await endOfReply(app);
    expect(await toEnd(app)).toBe(0);
  }
});

test("a reader who has scrolled up keeps the line, whatever changes around it", async () => {
  const app = await openChat();
  const { page, home } = app;
  const scenarios = { go: [{ say: sentences(40), wordsPerSecond: 5000 }, { say: sentences(9) }] };
  playTrial(home.data, { speed: 1, scenarios });
  await page.setViewportSize({ width: 1060, height: 700 });
  await send(app, "go");
  await conversation(app).getByText("Line 39:").waitFor();
  await conversation(app).hover();
  await page.mouse.wheel(0, -1200);
  await expect.poll(() => toEnd(app)).toBeGreaterThan(1100);
  await page.waitForTimeout(300);

  const place = await watchReadersLine(app);
  const before = await place();
  await messageBox(app).fill("a\nb\nc\nd\ne\nf");
  expect(await place()).toBe(before);
  await page.getByRole("button", { name: "Toggle sub-agent panel" }).click();
  await page.getByRole("complementary").waitFor();
  // The paragraph cut by the upper edge may take another line.
  expect(Math.abs((await place()) - before)).toBeLessThan(30);
  await page
    .getByRole("complementary")
    .getByRole("button", { name: /^Close/ })
    .click();
  await messageBox(app).fill("");
  await expect.poll(async () => Math.abs((await place()) - before)).toBeLessThan(30);
});
