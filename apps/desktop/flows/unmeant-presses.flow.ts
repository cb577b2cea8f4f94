import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { HeldAction } from "../src/shared/connected-accounts.ts";
import type { RunningApp } from "./support/app.ts";
import { endOfReply, openChat, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { playTrial } from "./support/hq-trial.ts";
import { atRest } from "./support/inspection.ts";
import { openSettings } from "./support/settings.ts";

/** Whoever presses something later than this after a change has seen it. */
const NOTICED_MS = 600;

/** Presses where the control is, or was, at the pace of a hand: it is seen, then reached, then pressed. */
type Spot = readonly [x: number, y: number];

async function spotOf(control: Locator): Promise<Spot> {
  const { x = 0, y = 0, width = 0, height = 0 } = (await control.boundingBox()) ?? {};
  return [x + width / 2, y + height / 2];
}

async function pressAt({ mouse }: Page, [x, y]: Spot): Promise<void> {
  await mouse.move(x, y, { steps: 3 });
  await mouse.down();
  await mouse.up();
}

/** As fast as a slip, while `keyboard.press` is always meant. */
async function slip({ keyboard }: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) {
    await keyboard.down(key);
    await keyboard.up(key);
  }
}

const mails = async ({ api }: RunningApp): Promise<HeldAction[]> =>
  ((await api.connectedAccountsGet())?.actions ?? []).toSorted((a, b) =>
    a.createdAt < b.createdAt ? -1 : 1,
  );

/** As on a phone. */
const deny = ({ api }: RunningApp, { id }: HeldAction) =>
  api.connectedAccountsCommand({
    requestId: crypto.randomUUID(),
    operation: { type: "deny_action", actionId: id },
  });

const PLACES: Record<string, (app: RunningApp) => Promise<unknown>> = {
  "Needs you": ({ page }) => button(page, /^Needs you, /).click(),
  Connectors: ({ page }) => openSettings(page, "Connectors (MCP)"),
  "the chat": async () => {},
};

test.each(Object.entries(PLACES))(
  "in %s only the mail that was meant goes out",
  async (_, open) => {
    const app = await openChat(50);
    const { page, home } = app;
    for (let count = 0; count < 5; count += 1) {
      await send(app, "/held-send");
      await endOfReply(app);
    }
    await open(app);
    const yes = mainButton(page, "Send: Send an email to Ada");
    const no = mainButton(page, "Don't send: Send an email to Ada");
    await expect.poll(() => yes.count()).toBe(5);
    await expect.poll(() => yes.last().isEnabled()).toBe(true);
    const [first, second] = await mails(app);
    if (!first || !second) return expect.unreachable();
    // The newest may stand above.
    const isNewestFirst =
      (await page.getByRole("list", { name: /sends and deletes$/ }).count()) > 0;
    const [above, aim] = isNewestFirst ? (await mails(app)).toReversed() : [first, second];
    if (!above || !aim) return expect.unreachable();
    const states = async () =>
      Object.fromEntries((await mails(app)).map(({ id, status }) => [id, status]));
    const expected = await states();

    // The hand is on its way when the mail above is answered on a phone.
    await yes.nth(1).scrollIntoViewIfNeeded();
    await atRest(page);
    const spot = await spotOf(yes.nth(1));
    await page.mouse.move(spot[0] + 100, spot[1] - 30, { steps: 3 });
    await deny(app, above);
    await page.getByRole("main").getByText("You said no").first().waitFor();
    await sleep(80);
    await pressAt(page, spot);
    Object.assign(expected, { [above.id]: "denied", [aim.id]: "sent" });
    await expect.poll(states).toEqual(expected);

    // A "no" with the mouse, and with the keyboard while its answer gets lost.
    const pending = async () => (await mails(app)).filter(({ status }) => status === "pending");
    for (const answer of [
      () => no.first().click(),
      async () => {
        playTrial(home.data, {
          speed: 50,
          http: [{ route: "POST /accounts/commands", loseAnswer: true, times: 1 }],
        });
        await no.first().press("Enter");
        await slip(page, "Enter", "Space");
      },
    ]) {
      const before = (await pending()).length;
      await answer();
      await expect.poll(async () => (await pending()).length).toBe(before - 1);
      const after = await states();
      for (const key of ["Space", "Enter", "Space"]) {
        await sleep(NOTICED_MS);
        await slip(page, key);
      }
      expect(await states()).toEqual(after);
    }
    expect(Object.values(await states()).filter((status) => status === "sent")).toHaveLength(1);

    // The last one runs out under the keyboard.
    await yes.first().focus();
    playTrial(home.data, { speed: 50, clockAheadMs: 3_600_000 });
    await expect.poll(() => yes.count(), { timeout: 30_000 }).toBe(0);
    await slip(page, "Enter", "Space");
    expect(Object.values(await states()).filter((status) => status === "sent")).toHaveLength(1);
  },
);

interface List {
  /** Puts the entries into it. */
  fill(app: RunningApp, names: readonly string[]): Promise<unknown>;
  open(app: RunningApp): Promise<unknown>;
  remove(page: Page, name: string): Locator;
  /** Where the button shows only then. */
  unfold?(page: Page, name: string): Locator;
  /** What the HQ holds of them. */
  held(app: RunningApp): Promise<readonly string[]>;
}

const robin = async ({ api }: RunningApp) => (await api.agentsList())[0]?.id ?? "";
const openAgentTab = (tab: string) => async (app: RunningApp) => {
  await app.page.evaluate((to) => location.assign(to), `#/agents/${await robin(app)}`);
  await app.page.getByRole("tab", { name: tab }).click();
};
const pattern = (name: string) => `https://${name}.example/*`;

const LISTS: Record<string, List> = {
  "wake-ups and routines": {
    fill: async (app, names) => {
      for (const title of names) {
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
    remove: (page, name) => page.getByRole("switch", { name }),
    held: async (app) => {
      const { items } = (await app.api.routinesList(await robin(app))) ?? { items: [] };
      return items.filter(({ state }) => state === "active").map(({ title }) => title);
    },
  },
  memories: {
    fill: async (app, names) => {
      const memory = { description: "It", type: "user", content: "It" };
      for (const name of names) await app.api.memoryPut(await robin(app), name, memory);
    },
    open: openAgentTab("Memory"),
    unfold: (page, name) => mainButton(page, new RegExp(`^${name}`)),
    remove: (page) => mainButton(page, "Delete"),
    held: async (app) =>
      (await app.api.memoryList(await robin(app))).map(({ name }) => name).toSorted(),
  },
  "URL patterns": {
    fill: ({ api }, names) => api.mcpSetAllowlist(names.map(pattern)),
    open: async ({ page }) => {
      await openSettings(page, "Connectors (MCP)");
      await mainButton(page, "URL Allowlist").click();
    },
    remove: (page, name) => mainButton(page, `Remove ${pattern(name)}`),
    held: async ({ api }) => (await api.mcpGetAllowlist()).map((url) => url.slice(8, 10)),
  },
  connectors: {
    fill: async ({ api }, names) => {
      for (const name of names) {
        await api.mcpAddConnector({ name, transport: { type: "stdio", command: name } });
      }
    },
    open: ({ page }) => openSettings(page, "Connectors (MCP)"),
    remove: (page, name) => button(page.getByRole("region", { name, exact: true }), "Remove"),
    held: async ({ api }) => (await api.mcpListConnectors()).map(({ name }) => name),
  },
  "blocked senders": {
    fill: ({ api }, names) =>
      api.channelsCreate({
        name: "bot",
        adapter: "telegram",
        token: "1:a",
        globalDenyList: names,
        routing: [],
      }),
    open: ({ page }) => page.evaluate(() => location.assign("#/settings/messaging-apps/bot")),
    remove: (page, name) => mainButton(page, `Unblock ${name}`),
    held: async ({ api }) => (await api.channelsGet("bot")).globalDenyList ?? [],
  },
};

test("in no list a second press takes the next entry with it", async () => {
  const app = await openChat(50);
  const { page } = app;
  for (const [title, { fill, open, remove, unfold, held }] of Object.entries(LISTS)) {
    const left = ["a1", "a2", "a3", "a4", "a5"];
    await fill(app, left);
    await open(app);
    const isLeft = (message: string) =>
      expect.poll(() => held(app), { message: `${title}, ${message}` }).toEqual(left);
    await unfold?.(page, "a1").click();
    await remove(page, "a1").scrollIntoViewIfNeeded();
    await atRest(page);

    // The next is pressed where it was seen, before the list could be looked at anew.
    const spots = [await spotOf(remove(page, "a1"))];
    if (!unfold) spots.push(await spotOf(remove(page, "a2")));
    for (const spot of spots) {
      await pressAt(page, spot);
      left.shift();
      await isLeft("by mouse");
    }
    for (const key of ["Space", "Enter"]) {
      await sleep(NOTICED_MS);
      await slip(page, key);
    }
    await isLeft("after a press with the mouse");

    const name = left[0] ?? "";
    await unfold?.(page, name).press("Enter");
    await remove(page, name).press("Enter");
    left.shift();
    await isLeft("by keyboard");
    await slip(page, "Enter", "Space");
    await isLeft("by two presses");
  }
});
