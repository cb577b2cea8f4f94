import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { endOfReply, newChat, openChat, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { pressAt, spotOf } from "./support/hand.ts";
import { atRest } from "./support/inspection.ts";
import { isOurs, type List, NAMES, robin, testLists } from "./support/lists.ts";

const openAgentTab = (tab: string) => async (app: RunningApp) => {
  await app.page.evaluate((to) => location.assign(to), `#/agents/${await robin(app)}`);
  await app.page.getByRole("tab", { name: tab }).click();
};
const routines = async (app: RunningApp, purpose: string) => {
  const { items } = (await app.api.routinesList(await robin(app))) ?? { items: [] };
  const active = items.filter((one) => one.purpose === purpose && one.state === "active");
  return active.map(({ id }) => id);
};

const sidebarChat = (page: Page) => button(page, "Wake");

const WAKE_UPS: List = {
  fill: async (app) => {
    for (const _ of NAMES) {
      await send(app, "/wake");
      await endOfReply(app);
    }
  },
  open: openAgentTab("Work"),
  controls: (page) => mainButton(page, "Cancel"),
  held: (app) => routines(app, "wake"),
};

const ROUTINES: List = {
  fill: async (app) => {
    for (const title of NAMES) {
      await app.api.routineCreate(await robin(app), {
        title,
        instructions: title,
        schedule: { kind: "once", at: new Date(Date.now() + 3_600_000).toISOString() },
        destination: "main_chat",
        notify: "always",
      });
    }
  },
  open: openAgentTab("Work"),
  controls: (page) => page.getByRole("main").getByRole("switch", { name: /^a\d$/ }),
  switches: true,
  held: (app) => routines(app, "routine"),
};

testLists("an agent's page", {
  "wake-ups": WAKE_UPS,
  "browser profiles": {
    fill: async (app) => {
      await sidebarChat(app.page).click();
      await send(app, "/profiles");
      await endOfReply(app);
      await send(app, "/browser");
      await endOfReply(app);
      await send(app, "/browser-close");
      await endOfReply(app);
    },
    open: openAgentTab("Browser"),
    controls: (page) => mainButton(page, /^Delete profile/),
    yes: (page) => button(page.getByRole("dialog"), "Delete"),
    held: async (app) =>
      (await app.api.browserProfilesList(await robin(app))).map(({ name }) => name),
  },
  lessons: {
    fill: async (app) => {
      await sidebarChat(app.page).click();
      await send(app, "/learn");
      await endOfReply(app);
    },
    open: async (app) => {
      await openAgentTab("Skills")(app);
      await mainButton(app.page, /^tidy-dates/).click();
    },
    controls: (page) => mainButton(page, "Retire"),
    held: async (app) =>
      (await app.api.skillsLessons(await robin(app), "tidy-dates"))?.bullets.map(({ id }) => id) ??
      [],
  },
  routines: ROUTINES,
  memories: {
    fill: async (app) => {
      const memory = { description: "It", type: "user", content: "It" };
      for (const name of NAMES) await app.api.memoryPut(await robin(app), name, memory);
    },
    open: openAgentTab("Memory"),
    folds: (page) => mainButton(page, /^a\d/),
    controls: (page) => mainButton(page, "Delete"),
    held: async (app) =>
      (await app.api.memoryList(await robin(app))).map(({ name }) => name).toSorted(),
  },
  skills: {
    fill: async ({ api, ...app }) => {
      for (const name of NAMES)
        await api.skillsCreate(await robin({ api, ...app }), name, "It", "It");
    },
    open: openAgentTab("Skills"),
    controls: (page) => mainButton(page, /^Remove a\d$/),
    held: async (app) =>
      (await app.api.skillsList(await robin(app))).map(({ name }) => name).filter(isOurs),
  },
  "an agent's connectors": {
    fill: async (app) => app.api.agentsUpdate(await robin(app), { mcpServers: NAMES }),
    open: async (app) => {
      await openAgentTab("Configuration")(app);
      await mainButton(app.page, /^Connectors/).click();
    },
    controls: (page) => mainButton(page, /^Remove a\d$/),
    held: async (app) => (await app.api.agentsGet(await robin(app))).config?.mcpServers ?? [],
  },
});

test.each<[hand: string, remove: (page: Page, controls: Locator) => Promise<void>]>([
  [
    "mouse",
    async (page, controls) => {
      const spots = await Promise.all((await controls.all()).map(spotOf));
      for (const spot of spots) await pressAt(page, spot);
    },
  ],
  [
    "keyboard",
    async (page, controls) => {
      await controls.first().focus();
      for (let left = NAMES.length; left > 0; left -= 1) {
        await page.keyboard.press("Enter");
        await expect.poll(() => controls.count()).toBe(left - 1);
        await page.keyboard.press("Tab");
      }
    },
  ],
])("five wake-ups are cancelled in a row by %s", async (_, remove) => {
  const app = await openChat(50);
  const { fill, open, controls, held } = WAKE_UPS;
  await fill(app);
  await open(app);
  await expect.poll(() => controls(app.page).count()).toBe(NAMES.length);
  await atRest(app.page);
  await remove(app.page, controls(app.page));
  await expect.poll(() => held(app)).toEqual([]);
});

test("what is meant at a quick pace is done", async () => {
  const app = await openChat(50);
  const { page, api } = app;
  const press = async (control: Locator) => {
    await control.waitFor();
    await pressAt(page, await spotOf(control));
  };
  await send(app, "Notes");
  await endOfReply(app);
  await newChat(app);
  await send(app, "Letters");
  await endOfReply(app);

  // The question stands where its row did, and comes with the press.
  await press(button(page, "Browse conversations"));
  await page.getByRole("option", { name: /^Notes/ }).hover();
  await press(button(page, "Delete Notes"));
  await press(button(page.getByRole("dialog"), "Delete"));
  const titles = async () =>
    (await api.chatListConversations()).items.map(({ title }) => title).toSorted();
  await expect.poll(titles).toEqual(["Letters"]);
  await page.keyboard.press("Escape");

  const { fill, open, held } = ROUTINES;
  await fill(app);
  await open(app);
  await atRest(page);
  const [first, second, ...others] = await held(app);
  await press(button(page, "More for a1"));
  await press(page.getByRole("menuitem", { name: "Delete" }));
  await press(mainButton(page, "Delete"));
  await expect.poll(() => held(app)).toEqual([second, ...others]);
  expect(first).toBeDefined();

  await press(page.getByRole("switch", { name: "a2" }));
  await sleep(300);
  await press(page.getByRole("switch", { name: "a3" }));
  await expect.poll(() => held(app)).toEqual(others.slice(1));
});
