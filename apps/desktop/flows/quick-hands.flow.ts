import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { openAgent } from "./support/agent-page.ts";
import { endOfReply, messageBox, newChat, openChat, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { spotOf } from "./support/hand.ts";
import { PACE_MS } from "./support/presses.ts";
import { openSettings } from "./support/settings.ts";

const topOf = async (element: Locator): Promise<number> =>
  Math.round((await element.boundingBox())?.y ?? Number.NaN);

test("what is opened, closed or resized moves the page as on any page", async () => {
  const app = await openChat();
  const { page, api } = app;
  const [agent] = await api.agentsList();

  await openSettings(page, "General");
  const toNext = async () =>
    (await topOf(button(page, "Reset HQ…"))) - (await topOf(button(page, "Change HQ")));
  const closed = await toNext();
  await button(page, "Change HQ").click();
  expect(await toNext()).toBeGreaterThan(closed);
  await button(page, "Cancel").click();
  expect(await toNext()).toBe(closed);

  await openAgent(page, "Robin", "Configuration");
  await button(page, /^Models/).click();
  await button(page, /^Tools/).click();
  const box = page.getByRole("main").getByRole("checkbox").first();
  await box.hover();
  const boxAt = await topOf(box);
  await box.click();
  expect(await topOf(box)).toBe(boxAt);

  // The cards are as wide as the window, and news comes while the pointer lies on them.
  const heights = () =>
    page.getByRole("tabpanel").evaluate((panel) => {
      const cards = [...panel.querySelectorAll("section")];
      return cards.map((card) => card.clientHeight);
    });
  const before = await heights();
  await page.keyboard.press("Control+b");
  await api.agentsUpdate(agent?.id ?? "", { mcpServers: ["a"] });
  await sleep(1000);
  expect(await heights()).toEqual(before);
  await page.keyboard.press("Control+b");
  await mainButton(page, "Cancel").click();

  await page.getByRole("tab", { name: "Skills" }).click();
  await button(page, "+ Create").click();
  await page.getByLabel("Name").fill("tidy");
  await page.getByLabel("Description").fill("For dates");
  await page.getByLabel("Instructions").fill("Write them in full.");
  const formAt = await topOf(page.getByLabel("Name"));
  await mainButton(page, "Create").click();
  await expect.poll(() => topOf(button(page, "Remove tidy"))).toBeLessThan(formAt + 200);
});

test("tabs are closed one after the other in one place, while new chats come first beside them", async () => {
  const app = await openChat(50);
  const { page } = app;
  for (let count = 1; count <= 9; count += 1) {
    if (count > 1) await newChat(app);
    await send(app, `a${count}`);
    await endOfReply(app);
  }
  const first = page.getByRole("list", { name: "Chats with Robin" }).getByRole("listitem").first();
  await first.getByTitle("A9").waitFor();

  const tabs = page.getByRole("tab", { name: /^A\d/ });
  await expect.poll(() => tabs.count()).toBe(9);
  const closeFrom = async (name: string, ...pauses: number[]) => {
    await page.getByRole("tab", { name }).hover();
    await page.mouse.move(...(await spotOf(button(page, `Close ${name}`))), { steps: 3 });
    for (const pause of pauses) {
      await page.mouse.down();
      await page.mouse.up();
      await sleep(pause);
    }
  };
  await closeFrom("A9", 120, PACE_MS);
  await closeFrom("A2", 120, 120, PACE_MS, PACE_MS);
  await expect.poll(() => tabs.allInnerTexts()).toEqual(["A1", "A6", "A7"]);
  expect(await page.getByRole("textbox", { name: /^Rename/ }).count()).toBe(0);
});

test("Return answers at typing pace what Ctrl+Return asks", async () => {
  const app = await openChat(1);
  const { page } = app;
  await send(app, "/wait 3600");
  await button(page, "Cancel response").waitFor();
  await messageBox(app).fill("Hello");
  // As they come from a hand, one key after the other.
  await page.keyboard.down("Control");
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.keyboard.up("Control");
  await page.getByRole("dialog").waitFor();
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await expect.poll(() => messageBox(app).inputValue()).toBe("");
});

test("after a choice with the mouse the keys that scroll choose nothing else", async () => {
  const { page } = await openChat();
  await openSettings(page, "General");
  const language = page.getByLabel("Language", { exact: true });
  // Opened and closed again, as when it is to stay as it was. Another window in front closes it too.
  do {
    await language.click();
    await sleep(PACE_MS);
  } while (await language.evaluate((one) => one.matches(":open")));
  for (const key of ["PageDown", "End", "ArrowUp"]) await page.keyboard.press(key);
  expect(await language.inputValue()).toBe("");
  await language.press("ArrowDown");
  expect(await language.inputValue()).not.toBe("");
});
