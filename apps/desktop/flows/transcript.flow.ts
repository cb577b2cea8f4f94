import { expect, test } from "vitest";
import { storedRun } from "../src/renderer/chat-state/testing/fixtures.ts";
import { conversation, endOfReply, send, startChat } from "./support/chat.ts";
import { playTrial } from "./support/hq-trial.ts";

test("tool calls open to what they did", async () => {
  const app = await startChat();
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
  const app = await startChat();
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

test("the reader keeps the place while older messages come in above", async () => {
  const app = await startChat();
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
