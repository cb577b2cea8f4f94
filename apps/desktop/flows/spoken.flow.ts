import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { endOfReply, messageBox, newChat, openChat, send } from "./support/chat.ts";
import { button, focusReaches } from "./support/controls.ts";
import { slip } from "./support/hand.ts";
import { playTrial } from "./support/hq-trial.ts";
import { listen } from "./support/listen.ts";

test.each([
  ["at 300 words a second", 300],
  ["all at once", 1_000_000],
])("a reply that comes %s is read out once, from its beginning to its end", async (_, speed) => {
  const app = await openChat(1);
  const heard = await listen(app.page);
  const parts = Array.from({ length: 60 }, (_, at) => `Part ${at + 1} tells of one more thing.`);
  playTrial(app.home.data, {
    scenarios: { Tell: [{ say: parts.join("\n\n"), wordsPerSecond: speed }] },
  });
  await send(app, "Tell");
  await expect.poll(heard).toContain("Robin has answered.");
  const spoken = (await heard()).replace("Robin is thinking.\n", "").split("\n");
  expect(spoken).toEqual([...parts, "Robin has answered."]);
});

test("whoever comes back to a running reply hears only what is new, and elsewhere that it has ended", async () => {
  const app = await openChat(1);
  const { page } = app;
  await send(app, "Notes");
  await endOfReply(app);
  await newChat(app);
  await focusReaches(messageBox(app));
  const heard = await listen(page);
  const said = async (text: string) => (await heard()).split(text).length - 1;
  playTrial(app.home.data, {
    scenarios: {
      Plans: [
        { say: "The first part.\n\nThe second" },
        { waitMs: 4000 },
        { say: " part.\n\nThe third part." },
        { waitMs: 3000 },
        { say: "\n\nThe last part." },
      ],
    },
  });
  await send(app, "Plans");
  await expect.poll(heard).toContain("The first part.");
  await page.keyboard.press("Control+1");
  await expect.poll(() => messageBox(app).getAttribute("aria-describedby")).toBe("chat-title");
  await page.getByRole("heading", { name: "Notes, with Robin" }).waitFor();
  await page.keyboard.press("Control+2");
  await page.getByRole("heading", { name: "Plans, with Robin" }).waitFor();
  await expect.poll(heard).toContain("The second part.");
  await page.keyboard.press("Control+1");
  await expect.poll(heard).toContain("Robin has answered in another chat: Plans");
  await page.keyboard.press("Control+2");
  await expect.poll(heard).toContain("The last part.");
  for (const part of ["first", "second", "last"]) expect(await said(`The ${part} part.`)).toBe(1);
});

test("what another chat asks for, and a message that comes back, are told once", async () => {
  const app = await openChat(20);
  const { page, home } = app;
  await send(app, "Notes");
  await endOfReply(app);
  const heard = await listen(page);
  const { items } = await app.api.chatListConversations();
  const [notes] = items;
  await newChat(app);
  await focusReaches(messageBox(app));
  if (notes) await app.api.chatSend(notes, crypto.randomUUID(), "/held-send");
  await expect.poll(heard).toContain("Robin needs you: Send an email to Ada");

  const refuse = { code: "too_long", error: "It is too long.", retryable: false } as const;
  playTrial(home.data, { commands: [{ type: "message", refuse }] });
  await send(app, "Plans");
  await expect.poll(heard).toContain("Not sent: Plans. It is too long.");
  await page.keyboard.press("Control+1");
  await page.getByRole("heading", { name: /^Notes/ }).waitFor();
  await page.keyboard.press("Control+2");
  await page.getByText("It is too long.").waitFor();
  await page.waitForTimeout(1500);
  expect(await heard()).not.toMatch(/(needs you|Not sent).*\1/s);
  expect(await page.getByRole("alert").count()).toBe(0);
});

test("nothing in a chat cuts off for screen readers what takes the focus after a dialog", async () => {
  const app = await openChat();
  await send(app, "Notes");
  await endOfReply(app);
  // As `chat.tsx` tells, that is what lies in something with a "::before" or an "::after".
  const cuttingOff = await app.page.evaluate(() =>
    [...document.querySelectorAll("#root :has(a, button, textarea, [tabindex])")]
      .filter((one) =>
        ["::before", "::after"].some((part) => getComputedStyle(one, part).content !== "none"),
      )
      .map(({ className }) => className),
  );
  expect(cuttingOff).toEqual([]);
});

test("that an agent is off is said as it happens, not each time its chat is opened", async () => {
  const app = await openChat(20);
  const { page, api } = app;
  const [robin] = await api.agentsList();
  if (!robin) return expect.unreachable();
  onTestFinished(() => api.agentsEnable(robin.id));
  const heard = await listen(page);
  await api.agentsDisable(robin.id);
  await expect.poll(heard).toContain("Robin is disabled. Enable it to continue.");
  await page.getByRole("link", { name: "Settings" }).click();
  await page.getByRole("heading", { name: "General", exact: true }).waitFor();
  await page.goBack();
  await page.getByText("Robin is disabled. Enable it to continue.").waitFor();
  await sleep(1000);
  expect((await heard()).split("Robin is disabled").length - 1).toBe(1);
});

test("a hand that trembles archives one chat, and closes one tab", async () => {
  const app = await openChat(20);
  const { page } = app;
  const tabs = () => page.getByRole("tab").allInnerTexts();
  for (const text of ["One", "Two", "Three", "Four"]) {
    if (text !== "One") await newChat(app);
    await send(app, text);
    await page.getByRole("tab", { name: text }).waitFor();
    await endOfReply(app);
  }
  await page.keyboard.down("Control");
  await slip(page, "w", "w");
  await expect.poll(tabs).toEqual(["One", "Two", "Three"]);
  await page.keyboard.down("Shift");
  await slip(page, "A", "A");
  await page.keyboard.up("Shift");
  await page.keyboard.up("Control");
  await button(page, "Undo").waitFor();
  await page.waitForTimeout(500);
  const { items } = await app.api.chatListConversations();
  expect(items.filter(({ status }) => status === "archived")).toMatchObject([{ title: "Three" }]);
});

test("with large text the sidebar makes room for the message box, and comes back with it", async () => {
  const app = await openChat();
  const { page } = app;
  const width = async () => (await messageBox(app).boundingBox())?.width ?? 0;
  // The smallest window at 200%.
  await page.setViewportSize({ width: 400, height: 300 });
  await button(page, "Expand sidebar").first().waitFor();
  await expect.poll(width).toBeGreaterThan(150);
  await page.keyboard.press("Control+b");
  await button(page, "Collapse sidebar").first().waitFor();
  await page.setViewportSize({ width: 1200, height: 800 });
  await button(page, "Collapse sidebar").first().waitFor();
  await page.setViewportSize({ width: 400, height: 300 });
  await button(page, "Expand sidebar").first().waitFor();
});
