import { expect, test, vi } from "vitest";
import type { RunningApp } from "./support/app.ts";
import {
  conversation,
  endOfReply,
  messageBox,
  newChat,
  openChat,
  send,
  unsent,
} from "./support/chat.ts";
import { button } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";
import { atRest } from "./support/inspection.ts";
import { listen } from "./support/listen.ts";

const queue = ({ page }: RunningApp) => page.getByRole("region", { name: "Follow Up queue" });

/** What is read from top to bottom. */
const read = async (app: RunningApp) => (await conversation(app).innerText()).split(/\n+/);

test("a message stands before the HQ answers, its reply streams in, and a reload shows the same", async () => {
  const app = await openChat(1);
  playTrial(app.home.data, { commands: [{ type: "message", hold: true }] });
  await send(app, "Hello");
  await expect.poll(() => read(app)).toEqual(["Hello"]);
  playTrial(app.home.data, { speed: 0.5 });
  const words = async () => (await read(app))[1]?.split(" ").length ?? 0;
  await expect.poll(words).toBeGreaterThan(2);
  expect(await words()).toBeLessThan(20);
  await conversation(app).getByText("42 out").waitFor();

  const before = await read(app);
  expect(before).toEqual([
    "Hello",
    expect.stringContaining("You wrote: “Hello”."),
    "1.8k in · 42 out",
  ]);
  await app.page.reload();
  await conversation(app).getByText("42 out").waitFor();
  expect(await read(app)).toEqual(before);
});

test("what a chat opens with, and the first message of one still being made, stay where they appear", async () => {
  const app = await openChat();
  const { page } = app;
  for (const text of ["Plans", "Today?", "Thanks", "Who?", "Where?", "Bye"]) {
    await send(app, text);
    await endOfReply(app);
  }
  playTrial(app.home.data, { http: [{ route: "POST /conversations", delayMs: 500 }] });
  await newChat(app);
  await page.getByText("Starting a new chat…").waitFor({ state: "attached" });
  const places = page.evaluate(async () => {
    const seen = new Set<number | undefined>();
    const look = () =>
      [...document.querySelectorAll("main p")].find((text) => text.textContent === "Dates");
    while (!look()) await new Promise(requestAnimationFrame);
    while (!document.querySelector("article[aria-label^=Agent]")) {
      seen.add(look()?.getBoundingClientRect().top);
      await new Promise(requestAnimationFrame);
    }
    return seen.size;
  });
  await messageBox(app).fill("Dates");
  await messageBox(app).press("Enter");
  expect(await places).toBe(1);

  await page.getByRole("tab", { name: "Plans" }).click();
  await conversation(app).getByText("Bye", { exact: true }).waitFor();
  const glides = (box: Element) => box.getAnimations({ subtree: true }).length;
  expect(await conversation(app).evaluate(glides)).toBe(0);
});

test("a second message steers the reply, waits for its end, or the user is asked", async () => {
  const app = await openChat();
  const { page } = app;
  const heard = await listen(page);
  await send(app, "/markdown");
  await endOfReply(app);
  playTrial(app.home.data, { speed: 1 });
  await send(app, "/wait 3600");
  await conversation(app).getByText("Let me think about it").waitFor();
  await conversation(app).evaluate((area) => area.scrollBy(0, -300));
  await send(app, "use the blue one");
  await conversation(app).getByText("Auto-steered").waitFor();
  // Whoever had scrolled up sees where it went.
  await expect.poll(() => toEndOf(app)).toBe(0);
  await send(app, "then count the words");
  await queue(app).getByText("then count the words").waitFor();
  await send(app, "maybe count the lines");
  // The question leaves the keyboard where the next message is being written.
  await unsent(app).getByText("Couldn't route this automatically.").waitFor();
  await page.keyboard.type("sorry, the red one");
  expect(await messageBox(app).inputValue()).toBe("sorry, the red one");
  await page.setViewportSize({ width: 800, height: 300 });
  expect(await bottomOfMessageBox(app)).toBeLessThan(300);
  await page.setViewportSize({ width: 1200, height: 800 });
  await unsent(app).getByRole("button", { name: "Follow Up (suggested)" }).click();
  await queue(app).getByText("Follow-ups (2)").waitFor();
  await messageBox(app).fill("");

  await queue(app).getByRole("button", { name: "Edit Follow Up, position 1 of 2" }).click();
  await queue(app).getByRole("textbox").fill("then count the letters");
  await queue(app).getByRole("button", { name: "Save Follow Up" }).click();
  await queue(app).getByRole("button", { name: "Remove Follow Up, position 2 of 2" }).click();
  await queue(app).getByText("Follow-ups (1)").waitFor();

  await page.getByRole("button", { name: "Cancel response" }).click();
  await page.getByText("Response cancelled. Your Follow Ups wait.").waitFor();
  await expect.poll(heard).toContain("Robin has stopped.");
  playTrial(app.home.data, { speed: 20 });
  await queue(app).getByRole("button", { name: "Resume Follow Ups" }).click();
  await conversation(app).getByText("You wrote: “then count the letters”.").waitFor();
  expect(await queue(app).count()).toBe(0);
});

test("questions are answered once, and a screen reader hears of them", async () => {
  const app = await openChat();
  const heard = await listen(app.page);
  await send(app, "/question");
  await expect.poll(heard).toContain("Robin asks: Which format should the report have?");
  const card = conversation(app);
  await card.getByRole("radio", { name: /A table/ }).click();
  await card.getByRole("checkbox", { name: "Dates" }).click();
  await endOfReply(app);
  await card.getByRole("button", { name: "Submit" }).click();
  const isAnswered = async () => {
    await card.getByRole("definition").filter({ hasText: "A table" }).waitFor();
    expect(await card.getByRole("button", { name: "Submit" }).count()).toBe(0);
  };
  await isAnswered();
  await card.getByText("go on with this:").waitFor();
  await expect.poll(heard).toContain("Robin has answered.");
  await app.page.reload();
  await isAnswered();
});

test("text and images wait in their chat, and the limits of images are explained", async () => {
  const app = await openChat();
  const { page } = app;
  const drop = async (...files: { size: number; type: string }[]) => {
    const dataTransfer = await page.evaluateHandle((files) => {
      const data = new DataTransfer();
      for (const { size, type } of files) {
        data.items.add(new File([new Uint8Array(size)], "image", { type }));
      }
      return data;
    }, files);
    // Wherever on the chat.
    await button(page, "Rename conversation").dispatchEvent("drop", { dataTransfer });
  };
  const image = { size: 10, type: "image/png" };
  await send(app, "First");
  await endOfReply(app);
  await messageBox(app).fill("half a thought");
  await drop(image, image);

  await page.getByRole("button", { name: "New conversation", exact: true }).click();
  await page.keyboard.press("Enter");
  await expect.poll(() => messageBox(app).inputValue()).toBe("");
  await drop({ ...image, type: "image/svg+xml" });
  await page.getByText("Unsupported image type. Use PNG, JPG, GIF, or WebP.").waitFor();
  await drop({ ...image, size: 5 * 1024 * 1024 + 1 });
  await page.getByText("Image must be under 5MB.").waitFor();
  await drop(...Array.from({ length: 11 }, () => image));
  await page.getByText("Maximum 10 images per message.").waitFor();

  // Another screen, and back again.
  await page.evaluate(() => {
    location.hash = "#/nowhere";
  });
  await messageBox(app).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "First", exact: true }).click();
  await expect.poll(() => messageBox(app).inputValue()).toBe("half a thought");
  expect(await page.getByRole("img", { name: /^Attachment/ }).count()).toBe(2);

  await page.setViewportSize({ width: 800, height: 300 });
  await messageBox(app).fill("A line\n".repeat(9));
  expect(await bottomOfMessageBox(app)).toBeLessThan(300);
});

async function bottomOfMessageBox({ page }: RunningApp): Promise<number> {
  const { y = 0, height = 0 } = (await button(page, "Send message").boundingBox()) ?? {};
  return y + height;
}

const toEndOf = (app: RunningApp): Promise<number> =>
  conversation(app).evaluate((box) => box.scrollHeight - box.clientHeight - box.scrollTop);

const hiddenAbove = (app: RunningApp): Promise<number> =>
  conversation(app).evaluate((box) => box.scrollTop);

test("the end of a reply stays in sight until the reader scrolls up", async () => {
  const app = await openChat(1);
  const toEnd = () => toEndOf(app);
  await send(app, "/stream 50000 250");
  await expect.poll(() => hiddenAbove(app)).toBeGreaterThan(300);
  expect(await toEnd()).toBeLessThan(150);

  await conversation(app).hover();
  await app.page.mouse.wheel(0, -300);
  await expect.poll(toEnd).toBeGreaterThan(250);
  const before = await toEnd();
  await expect.poll(toEnd).toBeGreaterThan(before);
  await app.page.getByRole("button", { name: "Cancel response" }).click();
  await endOfReply(app);

  await send(app, "Hello");
  await expect.poll(toEnd).toBeLessThan(2);
});

test("a growing reply glides into sight and comes to rest at its end", async () => {
  const app = await openChat(1);
  await send(app, "/stream 1500 250");
  await expect.poll(() => hiddenAbove(app)).toBeGreaterThan(0);
  // Where the user's message is seen in the content: below its place while a glide is under way.
  const place = () =>
    conversation(app).evaluate(
      (box) =>
        (box.querySelector("article")?.getBoundingClientRect().top ?? Number.NaN) +
        box.scrollHeight -
        box.clientHeight,
    );
  const seen: number[] = [];
  await expect
    .poll(async () => {
      seen.push(await place());
      return Math.max(...seen) - Math.min(...seen);
    })
    .toBeGreaterThan(10);

  await endOfReply(app);
  await expect.poll(place).toBeLessThan(Math.min(...seen) + 1);
  expect(await toEndOf(app)).toBeLessThan(2);
});

test("what is read late in a chat moves none of the rows below it", async () => {
  const app = await openChat(50);
  for (const text of ["/held-send", "/markdown", "Last"]) {
    await send(app, text);
    await endOfReply(app);
  }
  playTrial(app.home.data, { http: [{ route: "GET /accounts/actions/*", delayMs: 3000 }] });
  await app.page.reload();
  const recipient = conversation(app).getByText("ada@example.com");
  const last = conversation(app).getByText("You wrote: “Last”.");
  await conversation(app).getByText("Loading what the agent wants to do").waitFor();
  await app.page.waitForTimeout(1000);
  const tops = await last.evaluateHandle((row) => {
    const seen: number[] = [];
    const look = () => {
      seen.push(row.getBoundingClientRect().top);
      requestAnimationFrame(look);
    };
    look();
    return seen;
  });
  expect(await recipient.count()).toBe(0);
  await recipient.waitFor();
  await app.page.waitForTimeout(500);
  const seen = await tops.jsonValue();
  expect(Math.max(...seen) - Math.min(...seen)).toBeLessThan(5);
});

test("words can be selected in a paragraph while it grows", async () => {
  const app = await openChat(1);
  const { page } = app;
  await send(app, "/stream 60 5");
  const paragraph = conversation(app).getByText(/^Here is what I would do/);
  await paragraph.hover({ position: { x: 30, y: 8 } });
  await page.mouse.down();
  const lengthBefore = (await paragraph.innerText()).length;
  for (const x of [100, 200, 300]) {
    await paragraph.hover({ position: { x, y: 8 } });
    await page.waitForTimeout(150);
  }
  await page.mouse.up();
  expect((await paragraph.innerText()).length).toBeGreaterThan(lengthBefore);
  expect(await page.evaluate(() => String(getSelection()))).toContain("what I would do");
});

test("a chat keeps its end when a click in it opens a panel beside it", async () => {
  const app = await openChat(50);
  await send(app, "/stream-list 130 3000");
  await conversation(app).getByText("Step 130:").waitFor();
  await endOfReply(app);
  await send(app, "/thread");
  const paused = app.page.getByRole("article", { name: "Paused thread" });
  await paused.waitFor();
  await endOfReply(app);
  await atRest(app.page);
  await paused.getByRole("button", { name: "Open thread" }).click();
  await app.page.getByRole("complementary", { name: /^Thread with/ }).waitFor();
  await atRest(app.page);
  expect(await toEndOf(app)).toBeLessThan(2);
});

test("an HQ that freezes in the middle of a reply goes on where it was", async () => {
  const app = await openChat(1);
  const reloads = vi.fn();
  app.page.on("load", reloads);
  const { data } = app.home;
  await send(app, "/stream 400 100");
  await expect.poll(async () => (await conversation(app).innerText()).length).toBeGreaterThan(500);
  for (const pid of runningHqs(data)) process.kill(pid, "SIGSTOP");
  await new Promise((resolve) => setTimeout(resolve, 10_000));
  for (const pid of runningHqs(data)) process.kill(pid, "SIGCONT");
  // The list can tell of the reply's end before its last words are read.
  await conversation(app).getByText("541 out").waitFor();
  await endOfReply(app);

  const shown = await read(app);
  expect(reloads).not.toHaveBeenCalled();
  await app.page.reload();
  await conversation(app).getByText("541 out").waitFor();
  expect(shown).toEqual(await read(app));
});
