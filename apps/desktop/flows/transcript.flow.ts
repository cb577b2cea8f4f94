import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { storedRun } from "../src/renderer/chat-state/testing/fixtures.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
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
  expect(await chat.getByRole("img", { name: "SVG preview" }).count()).toBe(1);
  await open("Write bad.svg");
  await chat.getByText("<script>alert(1)</script>").waitFor();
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
  const button = conversation(app).getByRole("button", { name: `The plan 127.0.0.1:${port}` });
  await button.waitFor();
  await app.page.waitForTimeout(500);
  expect(asked).toEqual([]);

  await button.click();
  const picture = conversation(app).getByRole("img", { name: "The plan" });
  await expect.poll(async () => (await picture.boundingBox())?.width).toBe(90);
  expect(asked).toEqual(["/plan.svg?secret=1"]);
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
  const before = await place();
  await older.click();
  await conversation(app).getByText("run 19", { exact: true }).waitFor({ state: "attached" });
  expect(await place()).toBe(before);
  expect(await older.count()).toBe(0);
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
      return Math.round(-box.scrollTop);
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
