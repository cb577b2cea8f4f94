import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { storedRun } from "../src/renderer/chat-state/testing/fixtures.ts";
import type { RunningApp } from "./support/app.ts";
import { conversation, endOfReply, messageBox, openChat, send } from "./support/chat.ts";
import { NOTICED_MS, spotOf } from "./support/hand.ts";
import { playTrial } from "./support/hq-trial.ts";

test("each block of a reply runs in the direction of its script, and code from the left", async () => {
  const app = await openChat();
  const say = "שלום `run()` לכם.\n\nHello.\n\n- ראשון\n\n- שני\n  ```\n  go();\n  ```\n\nThe end.";
  playTrial(app.home.data, { speed: 20, scenarios: { Hi: [{ say }] } });
  await send(app, "Hi");
  await conversation(app).getByText("The end.").waitFor();
  const directions = await conversation(app)
    .locator("[data-selectable] :is(p, ul, code)")
    .evaluateAll((all) => all.map((one) => `${one.localName} ${getComputedStyle(one).direction}`));
  expect(directions.slice(-8).join(", ")).toBe(
    "p rtl, code ltr, p ltr, ul rtl, p rtl, p rtl, code ltr, p ltr",
  );
});

test("a long address or path in a table leaves the other columns their room", async () => {
  const app = await openChat();
  const words = "some words of what it says ".repeat(4);
  const long = "a/very/long/path/".repeat(8);
  const rows = [`https://a.co/${long}`, `\`${long}\``].map((cell) => `| ${cell} | ${words} |`);
  const code = "| `retry.initialDelayInMs` ".repeat(3);
  const options = `| Option | Type | Default | Meaning |\n|-|-|-|-|\n${code}| ${words} |`;
  const say = ["| Where | What |", "|-|-|", ...rows, "", options].join("\n");
  playTrial(app.home.data, { scenarios: { Hi: [{ say }] } });
  await send(app, "Hi");
  await endOfReply(app);
  const widthOf = async (name: string) =>
    (await conversation(app).getByRole("columnheader", { name }).boundingBox())?.width;
  expect(await widthOf("What")).toBeGreaterThan(250);
  expect(await widthOf("Meaning")).toBeGreaterThan(250);
  await app.page.setViewportSize({ width: 800, height: 600 });
  expect(await widthOf("Meaning")).toBeGreaterThan(150);
});

test("a long table keeps its columns in line, and is copied whole", async () => {
  const app = await openChat();
  const rows = Array.from(
    { length: 600 },
    (_, n) => `| row ${n} | ${"x ".repeat(n % 9)} | end ${n} |`,
  );
  const say = ["| | ![b](https://b.co/b.png) | c |", "|-|-|-|", ...rows].join("\n");
  playTrial(app.home.data, { scenarios: { Hi: [{ say, wordsPerSecond: 100_000 }] } });
  await send(app, "Hi");
  await endOfReply(app);
  await app.page.reload();
  const cell = (text: string) => conversation(app).getByRole("cell", { name: text, exact: true });
  await cell("row 0").waitFor({ state: "attached" });
  const places = new Set<number | undefined>();
  for (const text of ["end 599", "end 300", "end 0"]) {
    await cell(text).scrollIntoViewIfNeeded();
    places.add((await cell(text).boundingBox())?.x);
  }
  expect(places.size).toBe(1);
  const copied = await conversation(app)
    .getByRole("table")
    .evaluate((table) => {
      getSelection()?.selectAllChildren(table);
      return getSelection()?.toString().trimEnd().split("\n");
    });
  expect(copied).toHaveLength(601);
  expect(copied?.slice(0, 2)).toEqual(["\u00A0\tShow picture from b.co b\tc", "row 0\t\tend 0"]);
});

test("tool calls open to what they did", async () => {
  const app = await openChat();
  const chat = conversation(app);
  await send(app, "/tools");
  // An edit shows itself.
  await chat.getByText("// Sorts well and means the same everywhere.").waitFor();
  await endOfReply(app);

  await send(app, "/files");
  await endOfReply(app);
  const open = (name: string) => chat.getByRole("button", { name }).click();
  await open("List Directory src");
  await chat.getByText("components/").waitFor();
  await open("Write logo.svg");
  // While its frame is still being made, the browser refuses the reload before the next test.
  await chat.getByRole("img", { name: "SVG preview" }).contentFrame().locator("img").waitFor();
  await open("Write bad.svg");
  await chat.getByText("<script>alert(1)</script>").waitFor();
});

test("a high drawing shows no paper beside it", async () => {
  const app = await openChat();
  const content = `<svg xmlns="http://www.w3.org/2000/svg" width="100%" height="900" viewBox="0 0 1 3"/>`;
  const tool = { name: "write", input: { path: "high.svg", content }, result: "Written." };
  playTrial(app.home.data, { speed: 20, scenarios: { Draw: [{ tool }] } });
  await send(app, "Draw");
  await endOfReply(app);
  await conversation(app).getByRole("button", { name: "Write high.svg" }).click();
  const drawing = conversation(app).getByRole("img", { name: "SVG preview" });
  await drawing.contentFrame().locator("img").waitFor();
  expect(await drawing.boundingBox()).toMatchObject({ width: 80, height: 240 });
});

test("the keys go through the log that has the focus, and leave the chat in its place", async () => {
  const app = await openChat();
  const chat = conversation(app);
  const tool = { name: "bash", input: { command: "log" }, result: "line\n".repeat(99) };
  const steps = [{ say: "Up.\n\n".repeat(40) }, { tool }, { say: "Down.\n\n".repeat(20) }];
  playTrial(app.home.data, { speed: 50, scenarios: { go: steps } });
  await send(app, "go");
  await endOfReply(app);
  await chat.getByRole("button", { name: "Bash log" }).click();
  const log = chat.locator("[data-tool] pre");
  await log.focus();
  await log.press("End");
  await expect.poll(() => log.evaluate((box) => box.scrollTop)).toBeGreaterThan(1000);
  expect(await toEnd(app)).toBeGreaterThan(0);
  await log.press("Home");
  await expect.poll(() => log.evaluate((box) => box.scrollTop)).toBe(0);
});

test("nothing that an agent writes runs, and only web links open", async () => {
  const app = await openChat();
  const { page, control } = app;
  const [address, title] = [page.url(), await page.title()];
  await send(app, "/unsafe");
  await conversation(app).getByText("The text after it is still here.").waitFor();
  for (const link of await conversation(app).getByRole("link").all()) await link.click();
  await expect
    .poll(() => control.opened())
    .toEqual([{ kind: "address", target: "https://example.com/" }]);
  expect(page.url().split("?")[0]).toBe(address.split("?")[0]);
  expect(await page.title()).toBe(title);
});

test("a picture from elsewhere is asked for only by a click", async () => {
  const app = await openChat();
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url }, answer) => {
    asked.push(url);
    answer.setHeader("content-type", "image/svg+xml");
    answer.end('<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"/>');
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const say = `[![The plan](http://127.0.0.1:${port}/plan.svg?secret=1)](https://example.com) Here.`;
  playTrial(app.home.data, { scenarios: { Hi: [{ say }] } });
  await send(app, "Hi");
  await endOfReply(app);
  const button = conversation(app).getByRole("button", {
    name: `Show picture from 127.0.0.1:${port} The plan`,
  });
  await button.waitFor();
  await app.page.waitForTimeout(500);
  expect(asked).toEqual([]);

  await button.click();
  const picture = conversation(app).getByRole("img", { name: "The plan" });
  await expect.poll(async () => (await picture.boundingBox())?.width).toBe(90);
  expect(asked).toEqual(["/plan.svg?secret=1"]);
  expect(await app.control.opened()).toEqual([]);
});

test("a picture that an agent drew in its text can be kept, also one that is never done", async () => {
  const app = await openChat();
  const tenfold = (n: number) => `<g id="g${n}">${`<use href="#g${n - 1}"/>`.repeat(10)}</g>`;
  const shapes = `<g id="g0"><path d="M0 0h9v9"/></g>${[1, 2, 3, 4, 5, 6, 7].map(tenfold).join("")}`;
  const svg = btoa(
    `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60">${shapes}</svg>`,
  );
  const say = `[![A sketch](data:image/svg+xml;base64,${svg})](https://example.com)`;
  playTrial(app.home.data, { scenarios: { Hi: [{ say }] } });
  await send(app, "Hi");
  await endOfReply(app);
  await conversation(app).getByRole("button", { name: "Show picture A sketch" }).click();
  const sketch = conversation(app).getByRole("img", { name: "A sketch", exact: true });
  expect(await sketch.boundingBox()).toMatchObject({ width: 90, height: 60 });
  await sketch.hover({ force: true });
  const download = app.page.waitForEvent("download");
  await conversation(app).getByRole("button", { name: "Download image" }).click();
  expect((await download).suggestedFilename()).toBe("image.svg");
  expect(await app.control.opened()).toEqual([]);
});

test("the reader keeps the place while older messages come in above", async () => {
  const app = await openChat();
  const { page } = app;
  const runs = (first: number) =>
    Array.from({ length: 20 }, (_, n) => storedRun(`run ${first + n}`, 2 * (first + n))).flat();
  playTrial(app.home.data, {
    http: [
      {
        route: "GET /conversations/*/bootstrap",
        change: { messages: runs(20), nextCursor: "1" },
      },
      { route: "GET /conversations/*/messages", change: { items: runs(0), nextCursor: null } },
    ],
  });
  await page.reload();
  await conversation(app).getByText("reply to run 39").waitFor();

  const older = page.getByRole("button", { name: "Load older messages" });
  const oldest = conversation(app).getByText("run 20", { exact: true });
  await conversation(app).hover();
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, -2000);
      return oldest.isVisible();
    })
    .toBe(true);
  const place = async () => (await oldest.boundingBox())?.y;
  // It waits until the wheel's last turn has run out.
  await older.hover();
  const before = await place();
  await older.click();
  await conversation(app).getByText("run 19", { exact: true }).waitFor({ state: "attached" });
  expect(await place()).toBe(before);
  await page.waitForTimeout(300);
  expect(await place()).toBe(before);
  expect(await older.count()).toBe(0);
});

test("of a long message from another agent only the beginning shows, also of code", async () => {
  const app = await openChat();
  const text = `\`\`\`\n${"line\n".repeat(40)}\`\`\``;
  const steps = [{ say: "Hm." }, { arrive: [{ origin: "agent", text }] }] as const;
  playTrial(app.home.data, { speed: 20, scenarios: { go: steps } });
  await send(app, "go");
  const message = conversation(app).getByRole("article", { name: "Message from another agent" });
  const height = async () => (await message.boundingBox())?.height;
  const more = message.getByRole("button", { name: "Show more" });
  await more.waitFor();
  expect(await height()).toBeLessThan(300);
  await more.click();
  expect(await height()).toBeGreaterThan(800);
});

test("a chat at rest stays where the reader puts it, whatever its reply holds", async () => {
  const app = await openChat();
  const { page } = app;
  const chat = conversation(app);
  const lines = (text: string) => `${text}\n\n`.repeat(40);
  const pom = "<path>pom.xml</path>\n<type>file</type>\n<content>\n<type>jar</type>\n</content>";
  playTrial(app.home.data, {
    speed: 50,
    scenarios: {
      go: [
        { event: { type: "tool_result", id: "odd", name: "screenshot", images: [null] } },
        { tool: { name: "read", input: { path: "pom.xml" }, result: pom } },
        {
          say: `\`\`\`\n10%\r100%\n\`\`\`\n\nAs [1] has it.\n\n${lines("Up.")}[1]: Smith and others`,
        },
        { think: lines("Hm.") },
        { say: "The end." },
      ],
    },
  });
  await send(app, "go");
  await chat.getByText("The end.").waitFor();
  await endOfReply(app);
  expect(await chat.getByText("Up.").count()).toBe(40);
  expect(await chat.getByRole("link").count()).toBe(0);

  /** Once the scroll position has stood still for ten frames. */
  const distanceFromEnd = () =>
    chat.evaluate(async (box) => {
      for (let still = 0, top = -1; still < 10; top = box.scrollTop) {
        await new Promise(requestAnimationFrame);
        still = top === box.scrollTop ? still + 1 : 0;
      }
      return box.scrollHeight - box.clientHeight - Math.round(box.scrollTop);
    });
  await expect.poll(distanceFromEnd).toBeLessThanOrEqual(1);
  await chat.hover();
  for (const notches of [1, 2, 3]) {
    await page.mouse.wheel(0, -20);
    await expect.poll(distanceFromEnd).toBeGreaterThanOrEqual(notches * 20 - 1);
  }
  await page.mouse.wheel(0, 200);
  await expect.poll(distanceFromEnd).toBeLessThanOrEqual(1);

  await chat.getByRole("button", { name: "Show thinking" }).click();
  expect(await distanceFromEnd()).toBeGreaterThan(500);
  await chat.getByRole("button", { name: "Read pom.xml" }).click();
  await chat.getByText("<type>jar</type>").waitFor();
});

const toEnd = (app: RunningApp): Promise<number> =>
  conversation(app).evaluate((box) => box.scrollHeight - box.clientHeight - box.scrollTop);

/** Where the first paragraph in sight stands in the window; later the same one. */
async function watchReadersLine(app: RunningApp) {
  const line = await conversation(app).evaluateHandle((box) => {
    const { top } = box.getBoundingClientRect();
    const lines = [...box.querySelectorAll("p")];
    return lines.find((one) => one.getBoundingClientRect().bottom > top);
  });
  // As the next frame shows it: between two frames the page may not have made up for a change yet.
  return () =>
    line.evaluate(
      (one) =>
        new Promise<number>((resolve) => {
          const watcher = new IntersectionObserver(([entry]) => {
            watcher.disconnect();
            resolve(Math.round(entry?.boundingClientRect.top ?? Number.NaN));
          });
          if (one) watcher.observe(one);
        }),
    );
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

test("the end stays in sight when a message leaves the chat to wait below it", async () => {
  const app = await openChat();
  await send(app, "/stream 400 2000");
  await endOfReply(app);
  await send(app, "/wait 3600");
  await conversation(app).getByText("Let me think about it").waitFor();
  await send(app, "maybe count the lines");
  await app.page.getByRole("button", { name: "Follow Up (suggested)" }).waitFor();
  await app.page.waitForTimeout(NOTICED_MS);
  expect(await toEnd(app)).toBe(0);
});

test("who reads a long reply from its beginning isn't taken back there", async () => {
  const app = await openChat();
  const chat = conversation(app);
  const say = Array.from({ length: 150 }, (_, n) => `Short ${n}.`).join("\n\n");
  playTrial(app.home.data, { speed: 50, scenarios: { go: [{ say }] } });
  await send(app, "go");
  await endOfReply(app);
  await app.page.reload();
  await chat.getByText("Short 0.").waitFor({ state: "attached" });
  await chat.press("Home");
  await chat.hover();
  const fromStart = () => chat.evaluate((box) => box.scrollTop);
  await expect.poll(fromStart).toBe(0);
  await app.page.mouse.wheel(0, 800);
  // What comes near only now gets its true height a few frames later.
  await app.page.waitForTimeout(300);
  expect(await fromStart()).toBe(800);
});

test("a reader keeps the line when much text comes at once, as after a stall of the network", async () => {
  const app = await openChat();
  const text = `${sentences(46)}\n\n`;
  const atOnce = { say: text, wordsPerSecond: 100_000 };
  const scenarios = { go: [atOnce, { waitMs: 3000 }, atOnce] };
  playTrial(app.home.data, { speed: 1, scenarios });
  await send(app, "go");
  await conversation(app).getByText("Line 45:").waitFor();
  await conversation(app).hover();
  await app.page.mouse.wheel(0, -300);
  await expect.poll(() => toEnd(app)).toBeGreaterThan(250);
  const place = await watchReadersLine(app);
  const before = await place();
  await endOfReply(app);
  expect(await toEnd(app)).toBeGreaterThan(1000);
  expect(await place()).toBe(before);
});

test("a reader who has scrolled up keeps the line, whatever changes around it", async () => {
  const app = await openChat();
  const { page, home } = app;
  const streamed = { say: sentences(40), wordsPerSecond: 300 };
  const scenarios = { go: [{ say: sentences(40), wordsPerSecond: 5000 }, streamed] };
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
  // So long after it followed the reply, the page still had something to move.
  await page.waitForTimeout(1000);
  expect(await place()).toBe(before);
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

  await endOfReply(app);
  const atRest = await place();
  await messageBox(app).fill("a\nb\nc\nd\ne\nf");
  expect(await place()).toBe(atRest);
});

/** By how much something is moved from now on, in any frame that is painted. */
async function watchMoves(part: Locator): Promise<() => Promise<number>> {
  const watch = await part.evaluateHandle((one) => {
    const places: number[] = [];
    const look = () => {
      const painted = new IntersectionObserver(([entry]) => {
        painted.disconnect();
        places.push(entry?.boundingClientRect.top ?? Number.NaN);
      });
      painted.observe(one);
      requestAnimationFrame(look);
    };
    look();
    return places;
  });
  return async () => {
    const places = await watch.jsonValue();
    expect(places.length).toBeGreaterThan(5);
    return Math.max(...places) - Math.min(...places);
  };
}

/** So much is what nobody sees. */
const UNSEEN_PX = 5;

const calls = (count: number, wordsPerSecond: number) =>
  Array.from({ length: count }, (_, n) => {
    const tool = {
      name: "read",
      input: { path: `${n}.ts` },
      result: "line\n".repeat(60),
      seconds: 0,
    };
    return [{ tool }, { say: `${"some more words ".repeat(5)}`, wordsPerSecond }];
  }).flat();

test("who reads above a reply of 100 blocks keeps the line, however fast it comes", async () => {
  const app = await openChat();
  const paces = [...calls(28, 1200), ...calls(10, 300), ...calls(3, 20)];
  const steps = [...calls(10, 5000), { waitMs: 1000 }, ...paces];
  playTrial(app.home.data, { speed: 1, scenarios: { go: steps } });
  await send(app, "go");
  const call = (n: number) => conversation(app).getByRole("button", { name: `Read ${n}.ts` });
  await call(9).waitFor();
  await conversation(app).hover();
  await app.page.mouse.wheel(0, -150);
  await expect.poll(() => toEnd(app)).toBeGreaterThan(100);
  const moves = await watchMoves(call(5).first());
  await endOfReply(app);
  expect(await moves()).toBeLessThan(UNSEEN_PX);
});

test("what is opened at the end opens downwards, also while words come", async () => {
  const app = await openChat();
  const { page } = app;
  const chat = conversation(app);
  const think = { think: "Hm.\n\n".repeat(50) };
  const start = [{ say: sentences(20), wordsPerSecond: 9000 }, think, ...calls(1, 9000)];
  const ask = { question: "Ready?", options: ["Go on"] };
  const more = { say: sentences(30), wordsPerSecond: 2 };
  const scenarios = { rest: start, go: [...start, { ask }, more] };
  playTrial(app.home.data, { speed: 20, scenarios });
  const hands = {
    pointer: async (button: Locator) => {
      // The next line may move it away from under the pointer. What is pressed stands still.
      for (let isPressed = false; !isPressed; ) {
        await page.mouse.up();
        const spot = await spotOf(button);
        await Promise.all([page.mouse.move(...spot), page.mouse.down()]);
        isPressed = await button.evaluate(
          (one, point) => one.contains(document.elementFromPoint(...point)),
          spot,
        );
      }
      const moves = await watchMoves(button);
      // As long as a finger takes.
      await page.waitForTimeout(80);
      await page.mouse.up();
      return moves;
    },
    key: async (button: Locator) => {
      const moves = await watchMoves(button);
      await button.press("Enter");
      return moves;
    },
    script: async (button: Locator) => {
      const moves = await watchMoves(button);
      await button.evaluate((one: HTMLElement) => one.click());
      return moves;
    },
  };
  const openFromEnd = async (name: RegExp, hand: keyof typeof hands) => {
    const button = chat.getByRole("button", { name }).last();
    await button.waitFor();
    await chat.press("End");
    await page.waitForTimeout(NOTICED_MS);
    const moves = await hands[hand](button);
    await page.waitForTimeout(400);
    expect(await button.getAttribute("aria-expanded")).toBe("true");
    expect(await moves(), `${name} by ${hand}`).toBeLessThan(UNSEEN_PX);
    await button.press("Enter");
  };
  await send(app, "rest");
  await endOfReply(app);
  for (const hand of ["pointer", "key", "script"] as const) await openFromEnd(/^Read/, hand);
  await openFromEnd(/thinking$/, "pointer");
  await send(app, "go");
  await chat.getByRole("button", { name: "Go on" }).waitFor();
  await openFromEnd(/^Read/, "pointer");
  // Closed again, it leaves its reader at the end.
  await chat.getByRole("button", { name: "Go on" }).click();
  await chat.getByText("Line 2:").nth(2).waitFor();
  await expect.poll(() => toEnd(app)).toBe(0);
  await openFromEnd(/^Read/, "pointer");
});

/** A chat in which a reply has filled the window and goes on at a talking pace. */
async function watchReply(app: RunningApp, text = sentences(60)): Promise<void> {
  const scenarios = {
    go: [
      { say: text, wordsPerSecond: 5000 },
      { say: text, wordsPerSecond: 25 },
    ],
  };
  playTrial(app.home.data, { speed: 1, scenarios });
  await send(app, "go");
  const length = () => conversation(app).evaluate((box) => box.textContent.length);
  await expect.poll(length).toBeGreaterThan(text.length);
  await app.page.waitForTimeout(1000);
  await conversation(app).hover();
}

test.each([
  { hand: "four notches of a wheel", strokes: 4, deltas: [-100] },
  { hand: "six strokes on a trackpad", strokes: 6, deltas: [-1, -4, -9, -6, -3, -1, -1] },
])("$hand move a growing reply, which is followed again from its end", async (hand) => {
  const app = await openChat();
  const { page } = app;
  await watchReply(app);
  const place = await watchReadersLine(app);
  const places: number[] = [];
  const length = -hand.deltas.reduce((sum, delta) => sum + delta);
  for (let stroke = 0; stroke < hand.strokes; stroke += 1) {
    for (const delta of hand.deltas) await page.mouse.wheel(0, delta);
    await page.waitForTimeout(350);
    places.push(await place());
    expect(await toEnd(app)).toBeGreaterThanOrEqual(length * (stroke + 1));
  }
  const [first = 0] = places;
  expect(places).toEqual(places.map((_, stroke) => first + stroke * length));
  await page.waitForTimeout(2000);
  expect(await place()).toBe(places.at(-1));
  expect(await toEnd(app)).toBeGreaterThan(100);

  await page.mouse.wheel(0, 10_000);
  await page.waitForTimeout(2000);
  expect(await toEnd(app)).toBe(0);
});

test("the keys lead through a reply that grows fast, and its lines stay where they are brought", async () => {
  const app = await openChat();
  const { page } = app;
  const chat = conversation(app);
  const more = { say: sentences(90), wordsPerSecond: 300 };
  const scenarios = { go: [{ say: sentences(60), wordsPerSecond: 9000 }, more] };
  playTrial(app.home.data, { speed: 1, scenarios });
  await send(app, "go");
  await chat.getByText("Line 59:").waitFor();
  await chat.focus();
  const place = () => chat.evaluate((box) => box.scrollTop);
  for (const key of ["ArrowUp", "PageUp", "PageDown", "Home"]) {
    await page.keyboard.press(key);
    await page.waitForTimeout(300);
    const [before, left] = [await place(), await toEnd(app)];
    await expect.poll(() => toEnd(app)).toBeGreaterThan(left + 50);
    expect(await place(), key).toBe(before);
  }
  await page.keyboard.press("End");
  await page.waitForTimeout(300);
  expect(await toEnd(app)).toBe(0);
});

test("the text stands still while it is being selected, and is followed again afterwards", async () => {
  const app = await openChat();
  const { page } = app;
  // Without a gap between two paragraphs, the hand always finds a line.
  await watchReply(app, "some more words ".repeat(800));
  const selected = () => page.evaluate(() => getSelection()?.toString() ?? "");
  const { x = 0, y = 0, width = 0, height = 0 } = (await conversation(app).boundingBox()) ?? {};
  const hand = { x: x + width / 2 - 150, y: y + height - 150 };
  await page.mouse.move(hand.x, hand.y);
  await page.mouse.down();
  const place = await watchReadersLine(app);
  const before = await place();
  for (let way = 0; way <= 300; way += 15) {
    await page.mouse.move(hand.x + way, hand.y);
    await page.waitForTimeout(50);
  }
  expect(await place()).toBe(before);
  const words = await selected();
  expect(words).toMatch(/^[\w :]{30,60}$/);
  await page.mouse.up();
  await page.waitForTimeout(2000);
  expect(await selected()).toBe(words);
  expect(await place()).toBe(before);
  expect(await toEnd(app)).toBeGreaterThan(50);

  await page.mouse.click(hand.x, hand.y);
  await expect.poll(() => toEnd(app)).toBe(0);
  await page.waitForTimeout(1000);
  expect(await toEnd(app)).toBe(0);
});
