import { crc32, deflateSync } from "node:zlib";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import type { Step } from "../../hq/src/agent/steps.ts";
import type { RunningApp } from "./support/app.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { playTrial } from "./support/hq-trial.ts";

/** What agents, connectors and web pages put into a chat, in odd sizes and shapes. */

async function play(app: RunningApp, steps: readonly Step[]): Promise<void> {
  playTrial(app.home.data, { speed: 50, scenarios: { go: [...steps, { say: "\n\nThe end." }] } });
  await send(app, "go");
  await conversation(app).getByText("The end.").waitFor();
  await endOfReply(app);
}

test("a chat lives on, and opens again, with a tool call that nests thousands deep", async () => {
  const app = await openChat();
  const deep = JSON.parse(`${'{"a":'.repeat(3000)}"x"${"}".repeat(3000)}`);
  const tool = { name: "files__find", input: deep, result: "Found it", details: deep };
  await play(app, [{ tool }]);
  await app.page.reload();
  await conversation(app).getByText("The end.").waitFor();
  await conversation(app).getByRole("button", { name: "Find" }).click();
  await conversation(app).getByText('"a":').first().waitFor();
});

test("a small picture that unfolds to a huge one waits for a click, and leaves the page alone", async () => {
  const app = await openChat();
  const data = blankPicture(22_000);
  const images = [{ mediaType: "image/png", data }] as const;
  await play(app, [
    { say: `![The map](data:image/png;base64,${data})` },
    { tool: { name: "browser_screenshot", input: {}, result: "", images } },
  ]);
  const chat = conversation(app);
  for (const name of ["The map", "Screenshot"]) {
    await chat.getByRole("button", { name: `Show picture ${name} 22000 × 22000` }).click();
    await chat.getByRole("img", { name, exact: true }).waitFor();
  }
  expect(await chat.locator("img").count()).toBe(0);
  await chat.getByRole("button", { name: "Enlarge screenshot" }).click();
});

test("what is drawn without a ground stands on paper, also where the system forces its colours", async () => {
  const app = await openChat();
  const clear = PNG.sync.write(new PNG({ width: 40, height: 40 })).toString("base64");
  const drawing = "data:image/svg+xml,%3Csvg%20xmlns='http://www.w3.org/2000/svg'%20width='40'/%3E";
  await play(app, [{ say: `![Picture](data:image/png;base64,${clear}) ![Drawing](${drawing})` }]);
  await conversation(app).getByRole("button", { name: "Show picture Drawing" }).click();
  for (const forcedColors of ["none", "active"] as const) {
    await app.page.emulateMedia({ forcedColors, colorScheme: "dark" });
    for (const name of ["Picture", "Drawing"]) {
      const shown = conversation(app).getByRole("img", { name, exact: true });
      const middle = async () => {
        const { data, width } = PNG.sync.read(await shown.screenshot());
        return data.readUInt32BE(4 * (20 * width + 20));
      };
      await expect.poll(middle).toBe(0xffffffff);
    }
  }
  await app.page.emulateMedia({ forcedColors: null, colorScheme: null });
});

test("a long text that is out of sight gets narrower with its column", async () => {
  const app = await openChat();
  await app.page.setViewportSize({ width: 1200, height: 800 });
  await send(app, `${"A report. ".repeat(20)}\n`.repeat(200));
  await endOfReply(app);
  await play(app, [{ say: "Thanks.\n\n".repeat(40) }]);
  for (const text of ["A report.", "The end."]) {
    await conversation(app)
      .getByText(text)
      .first()
      .evaluate(async (place) => {
        place.scrollIntoView();
        // It is laid out for one frame, and seen to be out of sight or not after it.
        for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
      });
  }
  await app.page.setViewportSize({ width: 800, height: 800 });
  const widths = await conversation(app).evaluate((box) => [box.scrollWidth, box.clientWidth]);
  expect(widths[0]).toBe(widths[1]);
});

test("a result of 2 MB in one line is soon there, whole and in one piece", async () => {
  const app = await openChat();
  const result = "f(a, 1);".repeat(260_000);
  await play(app, [{ tool: { name: "bash", input: { command: "cat dist/app.js" }, result } }]);
  await conversation(app).getByRole("button", { name: "Bash cat dist/app.js" }).click();
  const text = conversation(app).locator("[data-tool] pre");
  await expect
    .poll(() => text.evaluate(({ textContent }) => textContent?.length))
    .toBe(result.length);
  const copied = await text.evaluate((box) => {
    getSelection()?.selectAllChildren(box);
    return getSelection()?.toString().trim().split("\n").length;
  });
  expect(copied).toBe(1);
});

test("a paragraph of brackets that nobody closes is soon there", async () => {
  const app = await openChat();
  // The browser looks for the partner of each one in all the text that is laid out with it.
  await play(app, [{ say: "[a](".repeat(60_000) }]);
});

test("code that nests too deep for its colours leaves the reply around it", async () => {
  const app = await openChat();
  await play(app, [{ say: `Before.\n\n\`\`\`js\n${"`${\n".repeat(6000)}\`\`\`\n` }]);
  await conversation(app).getByText("Before.").waitFor();
  expect(await conversation(app).locator("pre").textContent()).toContain("`${\n`${");
});

test("a tool call is one line in every width of the chat, and has room for its words when open", async () => {
  const app = await openChat();
  const { page } = app;
  const call = (name: string, subject: string, result: string): Step => ({
    tool: { name, input: { subject }, result },
  });
  await play(app, [
    call("files__read_text", "notes/plan.md", "Read it"),
    call("project_tracker__search_issues_by_label", "what is open this week", "17 issues found"),
    call("calendar__find_free_time_for_all", "Ada, Bob and Cleo", "Tomorrow at nine o'clock"),
  ]);
  const calls = conversation(app).locator("[data-tool] > button");
  const highest = () =>
    calls.evaluateAll((all) => Math.max(...all.map((one) => one.getBoundingClientRect().height)));
  for (const hasPanel of [false, true]) {
    if (hasPanel) await page.getByRole("button", { name: "Toggle sub-agent panel" }).click();
    for (const width of [800, 1024, 1200]) {
      await page.setViewportSize({ width, height: 800 });
      await expect.poll(highest).toBeLessThan(40);
    }
  }
  await page.setViewportSize({ width: 1024, height: 800 });
  await calls.nth(1).click();
  const name = calls.nth(1).getByText("Search Issues By Label", { exact: true });
  expect(await name.evaluate((one) => one.parentElement?.scrollWidth)).toBe(
    await name.evaluate((one) => one.parentElement?.clientWidth),
  );
  expect(await highest()).toBeLessThan(60);
});

/** A PNG of so many pixels each way, all of them black: 59 KB for 22,000. */
function blankPicture(side: number): string {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    return Buffer.concat([number(data.length), body, number(crc32(body))]);
  };
  const number = (value: number) => {
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32BE(value);
    return bytes;
  };
  const rows = Buffer.alloc((1 + Math.ceil(side / 8)) * side);
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", Buffer.concat([number(side), number(side), Buffer.from([1, 0, 0, 0, 0])])),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]).toString("base64");
}
