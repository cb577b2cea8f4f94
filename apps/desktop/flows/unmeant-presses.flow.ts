import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { createAccountClient } from "../../../tools/cloud/src/testing/account-client.ts";
import { createControlPlaneClient } from "../src/main/account/control-plane-client.ts";
import type { HeldAction } from "../src/shared/connected-accounts.ts";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
import { endOfReply, messageBox, newChat, openChat, send, unsent } from "./support/chat.ts";
import { startTestCloud } from "./support/cloud.ts";
import { button, card, mainButton } from "./support/controls.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { playTrial } from "./support/hq-trial.ts";
import { atRest } from "./support/inspection.ts";
import { PACE_MS } from "./support/presses.ts";
import { openSettings } from "./support/settings.ts";

/** Whoever presses something later than this after a change has seen it. */
const NOTICED_MS = 550;

type Spot = readonly [x: number, y: number];

async function spotOf(control: Locator): Promise<Spot> {
  const { x = 0, y = 0, width = 0, height = 0 } = (await control.boundingBox()) ?? {};
  return [x + width / 2, y + height / 2];
}

/** The same once it has stood there for long enough to be seen. */
async function seenSpotOf(control: Locator): Promise<Spot> {
  let seen: Spot = [0, 0];
  const hasMoved = async () => {
    const before = seen;
    seen = await spotOf(control);
    return before.join() !== seen.join();
  };
  await expect.poll(hasMoved, { interval: NOTICED_MS }).toBe(false);
  return seen;
}

/** As a hand does it: it moves there, and presses. */
async function pressAt({ mouse }: Page, [x, y]: Spot): Promise<void> {
  await mouse.move(x, y, { steps: 3 });
  await mouse.down();
  await mouse.up();
}

/** As fast as a slip, while `keyboard.press` is always meant. */
async function slip({ keyboard }: Page, ...keys: string[]): Promise<void> {
  await Promise.all(keys.flatMap((key) => [keyboard.down(key), keyboard.up(key)]));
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

test.each<[place: string, isNewestFirst: boolean, open: (app: RunningApp) => Promise<unknown>]>([
  ["Needs you", false, ({ page }) => button(page, /^Needs you, /).click()],
  ["Connectors", true, ({ page }) => openSettings(page, "Connectors (MCP)")],
  ["the chat", false, async () => {}],
])("in %s only the mail that was meant goes out", async (_, isNewestFirst, open) => {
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
  const held = await mails(app);
  const [above, aim] = isNewestFirst ? held.toReversed() : held;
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
      await slip(page, key);
      await sleep(PACE_MS);
    }
    expect(await states()).toEqual(after);
  }
  expect(Object.values(await states()).filter((status) => status === "sent")).toHaveLength(1);

  // The last one runs out under the keyboard.
  await yes.first().focus();
  let hours = 0;
  const isAsking = async () => {
    // The page sets itself by the HQ's clock whenever it hears from there.
    hours += 1;
    await page.clock.setFixedTime(Date.now() + hours * 3_600_000);
    return (await yes.count()) > 0;
  };
  await expect.poll(isAsking, { interval: 1500 }).toBe(false);
  await slip(page, "Enter", "Space");
  expect(Object.values(await states()).filter((status) => status === "sent")).toHaveLength(1);
});

test("a mail that comes up under the resting pointer isn't sent by the next click", async () => {
  const app = await openChat(50);
  const { page } = app;
  const yes = mainButton(page, "Send: Send an email to Ada");
  await send(app, "/held-send");
  await endOfReply(app);
  await expect.poll(() => yes.isEnabled()).toBe(true);
  const [x, y] = await spotOf(yes);

  await newChat(app);
  await page.mouse.move(x, y, { steps: 3 });
  await send(app, "/held-send");
  await page.waitForFunction(
    (point) => document.elementFromPoint(...point)?.matches("button[aria-label^=Send]:enabled"),
    [x, y] as const,
  );
  const press = async () => {
    await page.mouse.down();
    await page.mouse.up();
  };
  await press();
  await endOfReply(app);
  await sleep(NOTICED_MS);
  expect((await mails(app)).map(({ status }) => status)).toEqual(["pending", "pending"]);
  await press();
  await expect.poll(async () => (await mails(app))[1]?.status).toBe("sent");
});

const DOT = {
  name: "dot.png",
  mimeType: "image/png",
  buffer: Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  ),
};

/** So many pictures, each from another file. */
async function choosePictures({ page }: RunningApp, by: string, count = 1): Promise<void> {
  const chooser = page.waitForEvent("filechooser");
  await button(page, by).click();
  const files = Array.from({ length: count }, (_, at) => ({
    ...DOT,
    buffer: Buffer.concat([DOT.buffer, Buffer.of(at)]),
  }));
  await (await chooser).setFiles(files);
}

const sources = (pictures: Locator): Promise<string[]> =>
  pictures.evaluateAll((all) => all.map((one) => (one as HTMLImageElement).src));

test("a mail that a chat brings to the place of another isn't sent by a hand on its way", async () => {
  const app = await openChat(50);
  const { page } = app;
  const yes = mainButton(page, "Send: Send an email to Ada");
  for (let count = 1; count <= 4; count += 1) {
    await send(app, "/held-send");
    await endOfReply(app);
    await expect.poll(() => yes.count()).toBe(count);
  }
  await sleep(2 * NOTICED_MS);
  const spot = await spotOf(yes.last());
  await send(app, "/held-send");
  // Pressed in the page itself: a hand takes less time than the way there.
  await page.evaluate(
    ([x, y]) =>
      new Promise<void>((resolve) => {
        const aim = document.elementFromPoint(x, y)?.closest("button");
        const press = () => {
          const now = document.elementFromPoint(x, y)?.closest("button");
          if (!now?.matches("[aria-label^=Send]:enabled") || now === aim) {
            requestAnimationFrame(press);
            return;
          }
          const at = { clientX: x, clientY: y, bubbles: true, cancelable: true, detail: 1 };
          now.dispatchEvent(new PointerEvent("pointerdown", at));
          now.dispatchEvent(new MouseEvent("click", at));
          resolve();
        };
        press();
      }),
    spot,
  );
  await endOfReply(app);
  await sleep(NOTICED_MS);
  expect(new Set((await mails(app)).map(({ status }) => status))).toEqual(new Set(["pending"]));
});

interface List {
  /** Puts entries into it. */
  fill(app: RunningApp): Promise<unknown>;
  open(app: RunningApp): Promise<unknown>;
  /** What removes or switches the entries, in their order. */
  controls(page: Page): Locator;
  /** Where one shows only once its entry was pressed. */
  folds?(page: Page): Locator;
  /** What says yes where it is asked first. */
  yes?(page: Page): Locator;
  /** The answer to the box that the main process asks with. */
  box?: string;
  /** Its entries stay where they are. */
  switches?: boolean;
  /** The keys go on writing the message, and Enter sends it. */
  isInMessageBox?: boolean;
  /** As a browser's tabs do, the next one comes to where the last was closed. */
  closesUp?: boolean;
  /** What there is of them, in the same order. */
  held(app: RunningApp): Promise<readonly string[]>;
  close?(app: RunningApp): Promise<unknown>;
}

const NAMES = ["a1", "a2", "a3", "a4", "a5"];
const isOurs = (name: string) => NAMES.includes(name);
const robin = async ({ api }: RunningApp) => (await api.agentsList())[0]?.id ?? "";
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

const chatOnShow = ({ page }: RunningApp) =>
  new URLSearchParams(page.url().split("?")[1]).get("conversationId") ?? "";

const followUps = async (app: RunningApp) =>
  (await app.api.chatGetInitialState({ id: chatOnShow(app), origin: "gateway" })).pendingInputs;

/** For a new chat, while the one on show may go on for an hour. */
async function leaveReply(app: RunningApp): Promise<void> {
  await newChat(app);
  await button(app.page, "Cancel response").waitFor({ state: "detached" });
}

const FOLLOW_UPS: List = {
  fill: async (app) => {
    await leaveReply(app);
    playTrial(app.home.data, { speed: 1 });
    await send(app, "/wait 3600");
    await button(app.page, "Cancel response").waitFor();
    for (const name of NAMES) await send(app, `then ${name}`);
    await app.page.getByText("Follow-ups (5)").waitFor();
  },
  open: async () => {},
  controls: (page) => button(page, /^Remove Follow Up/),
  held: async (app) => (await followUps(app)).map(({ text }) => text ?? ""),
};

async function writeChats(app: RunningApp): Promise<void> {
  for (const name of NAMES) {
    await newChat(app);
    await send(app, name);
    await endOfReply(app);
  }
}

/** Those of one place are filled and walked over one after the other. */
const LISTS: Record<string, Record<string, List>> = {
  "the tabs and the sidebar": {
    "open tabs": {
      fill: writeChats,
      open: async () => {},
      controls: (page) => button(page, /^Close a\d/i),
      closesUp: true,
      held: ({ page }) => page.getByRole("tab", { name: /^a\d/i }).allInnerTexts(),
    },
    "the sidebar's chats": {
      fill: async () => {},
      open: async () => {},
      folds: (page) => button(page, /^a\d/i),
      controls: (page) => button(page, "Archive chat"),
      held: async ({ api }) =>
        (await api.chatListConversations()).items
          .filter(({ archivedAt, lastSeq }) => !archivedAt && lastSeq > 0)
          .map(({ id }) => id),
    },
    "archived chats": {
      fill: async ({ api }) => {
        for (const { id, archivedAt } of (await api.chatListConversations()).items) {
          if (!archivedAt) await api.chatArchiveConversation({ id, origin: "gateway" });
        }
      },
      open: ({ page }) => button(page, /^Archived /).click(),
      folds: (page) => page.getByRole("list", { name: /^Archived/ }).getByTitle(/^a\d/i),
      controls: (page) => button(page, "Restore chat"),
      held: async ({ api }) =>
        (await api.chatListConversations()).items
          .filter(({ archivedAt }) => archivedAt)
          .map(({ id }) => id),
    },
  },
  "an agent's page": {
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
        (await app.api.skillsLessons(await robin(app), "tidy-dates"))?.bullets.map(
          ({ id }) => id,
        ) ?? [],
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
  },
  "the settings": {
    "connected accounts": {
      fill: async (app) => {
        for (const what of ["/held-send", "/account-trouble"]) {
          await send(app, what);
          await endOfReply(app);
        }
      },
      open: ({ page }) => openSettings(page, "Connectors (MCP)"),
      controls: (page) => mainButton(page, /^Remove: /),
      yes: (page) => button(page.getByRole("group", { name: /^Remove / }), "Remove"),
      held: async ({ api }) =>
        ((await api.connectedAccountsGet())?.accounts ?? [])
          .filter(({ allowed }) => allowed.includes("remove"))
          .map(({ label }) => label),
    },
    "a new connector's variables": {
      fill: async () => {},
      open: async ({ page }) => {
        await openSettings(page, "Connectors (MCP)");
        await button(page, "Add Connector").click();
        for (const [at, name] of NAMES.entries()) {
          await button(page, "+ Add variable").click();
          await page.getByPlaceholder("KEY").nth(at).fill(name);
        }
      },
      controls: (page) => button(page, /^Remove variable/),
      held: ({ page }) =>
        page
          .getByPlaceholder("KEY")
          .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value)),
      close: ({ page }) => page.keyboard.press("Escape"),
    },
    "URL patterns": {
      fill: ({ api }) => api.mcpSetAllowlist(NAMES.map((name) => `https://${name}.example/*`)),
      open: async ({ page }) => {
        await openSettings(page, "Connectors (MCP)");
        await mainButton(page, "URL Allowlist").click();
      },
      controls: (page) => mainButton(page, /^Remove https:/),
      held: ({ api }) => api.mcpGetAllowlist(),
    },
    connectors: {
      fill: async ({ api }) => {
        for (const name of NAMES) {
          await api.mcpAddConnector({ name, transport: { type: "stdio", command: name } });
        }
      },
      open: ({ page }) => openSettings(page, "Connectors (MCP)"),
      controls: (page) => mainButton(page, "Remove"),
      held: async ({ api }) => (await api.mcpListConnectors()).map(({ name }) => name),
    },
    "switches of plugins": {
      fill: async ({ api }) => {
        for (const name of NAMES) await api.plugins.install({ source: `git:crew/${name}` });
      },
      open: ({ page }) => openSettings(page, "Plugins"),
      controls: (page) => mainButton(page, /^(Disable|Enable)$/),
      switches: true,
      held: async ({ api }) =>
        (await api.plugins.list())
          .filter(({ enabled, name }) => enabled && isOurs(name))
          .map(({ name }) => name),
    },
    plugins: {
      fill: async ({ api }) => {
        for (const name of NAMES) await api.plugins.install({ source: `git:crew/${name}` });
      },
      open: ({ page }) => openSettings(page, "Plugins"),
      controls: (page) => mainButton(page, "Remove"),
      yes: (page) => button(page.getByRole("dialog"), "Remove"),
      held: async ({ api }) => (await api.plugins.list()).map(({ name }) => name).filter(isOurs),
    },
    "fallback models": {
      fill: ({ api }) => api.settingsSet({ defaultModel: "x/a0", defaultFallbackModels: NAMES }),
      open: ({ page }) => openSettings(page, "Agent defaults"),
      controls: (page) => mainButton(page, "Remove fallback"),
      held: async ({ api }) => (await api.settingsGet()).defaultFallbackModels ?? [],
    },
    "a provider's keys": {
      fill: async ({ api }) => {
        for (const name of NAMES) await api.credentialsSet(`openai-api-key:${name}`, "key");
      },
      open: ({ page }) => openSettings(page, "AI Providers"),
      controls: (page) => mainButton(page, /^Remove key a\d/),
      yes: (page) => mainButton(page, "Yes, remove"),
      held: async ({ api }) =>
        (await api.credentialsList()).filter((key) => key.startsWith("openai")),
    },
    "blocked senders": {
      fill: ({ api }) =>
        api.channelsCreate({
          name: "bot",
          adapter: "telegram",
          token: "1:a",
          globalDenyList: NAMES,
          routing: [],
        }),
      open: ({ page }) => page.evaluate(() => location.assign("#/settings/messaging-apps/bot")),
      controls: (page) => mainButton(page, /^Unblock /),
      held: async ({ api }) => (await api.channelsGet("bot")).globalDenyList ?? [],
    },
    "rules of who may write": {
      fill: async (app) =>
        app.api.channelsCreate({
          name: "crew",
          adapter: "telegram",
          token: "2:b",
          routing: await Promise.all(
            NAMES.map(async (name) => ({
              agentId: await robin(app),
              condition: { type: "sender" as const, ids: [name] },
              allowList: [name],
              denyList: [],
            })),
          ),
        }),
      open: ({ page }) => page.evaluate(() => location.assign("#/settings/messaging-apps/crew")),
      controls: (page) => mainButton(page, /^Remove rule /),
      held: async ({ api }) =>
        (await api.channelsGet("crew")).routing.map(({ allowList }) => allowList[0] ?? ""),
    },
    agents: {
      fill: async ({ api }) => {
        for (const name of NAMES)
          await api.agentsCreate({ name, model: "", systemPrompt: "", tools: [] });
      },
      open: ({ page }) => page.getByRole("link", { name: "Manage" }).click(),
      controls: (page) => mainButton(page, /^Remove a\d$/),
      yes: (page) => button(page.getByRole("dialog"), "Remove"),
      held: async ({ api }) => (await api.agentsList()).map(({ name }) => name).filter(isOurs),
    },
  },
  "a chat": {
    "pictures of a message": {
      fill: async (app) => choosePictures(app, "Choose image attachments", 5),
      open: async () => {},
      controls: (page) => button(page, /^Remove attachment/),
      isInMessageBox: true,
      held: ({ page }) => sources(page.getByRole("img", { name: /^Attachment / })),
    },
    "a chat's follow-ups": FOLLOW_UPS,
    "pictures of a follow-up": {
      fill: async (app) => {
        await leaveReply(app);
        playTrial(app.home.data, { speed: 1 });
        await send(app, "/wait 3600");
        await button(app.page, "Cancel response").waitFor();
        await send(app, "then this");
      },
      open: async (app) => {
        await button(app.page, /^Edit Follow Up/).click();
        await choosePictures(app, "Attach images to Follow Up", 5);
      },
      controls: (page) => button(page, /^Remove editor attachment/),
      held: ({ page }) => sources(page.getByRole("img", { name: /^Editor attachment / })),
    },
    "unsent messages": {
      fill: async (app) => {
        await leaveReply(app);
        playTrial(app.home.data, { speed: 1 });
        await send(app, "/wait 3600");
        await button(app.page, "Cancel response").waitFor();
        await send(app, "then this");
        await app.page.getByText("Follow-ups (1)").waitFor();
        await button(app.page, "Cancel response").click();
        await button(app.page, "Resume Follow Ups").waitFor();
        for (const name of NAMES) {
          await messageBox(app).fill(name);
          await messageBox(app).press("Enter");
        }
        await expect.poll(() => unsent(app).getByRole("listitem").count()).toBe(5);
      },
      open: async () => {},
      controls: (page) => button(page, "Discard message"),
      held: (app) => unsent(app).getByText(/^a\d$/).allInnerTexts(),
    },
    "sub-agents": {
      fill: async (app) => {
        const subagents = NAMES.map((name) => ({
          name,
          type: "worker",
          description: "It",
          steps: [{ waitMs: 3_600_000 }],
          report: "",
        }));
        await leaveReply(app);
        playTrial(app.home.data, { speed: 1, scenarios: { Delegate: [{ subagents }] } });
        await send(app, "Delegate");
        await button(app.page, "Toggle sub-agent panel").click();
        await expect.poll(() => button(app.page, "Stop").count()).toBe(5);
      },
      open: async () => {},
      controls: (page) => button(page, "Stop"),
      held: async (app) =>
        (await app.api.subagentsList(chatOnShow(app)))
          .filter(({ status }) => status === "running")
          .map(({ name }) => name),
    },
  },
};

test.each(Object.entries(LISTS))(
  "in %s a second press takes no other entry with it",
  async (_, lists) => {
    const app = await openChat(50);
    for (const [name, list] of Object.entries(lists)) {
      await list.fill(app);
      await walkOver(app, name, list);
    }
  },
);

test("among paired devices a second press takes no other entry with it", async () => {
  const cloud = await startTestCloud();
  const app = await startApp({ env: cloud.applicationEnv });
  const { page, api } = app;
  await signUp(page, cloud);
  await nameHq(page, "Attic Mac");
  await skipPhone(page);
  await button(page, "Do this later").click();
  await button(page, "Add now").click();
  for (const _ of NAMES) await api.pairingGetInfo();
  await walkOver(app, "paired devices", {
    open: () => openSettings(page, "Devices"),
    controls: () => mainButton(page, /^Revoke /),
    held: async () => (await api.devicesList()).map(({ id }) => id),
  });
});

test("among the account's other HQs a second press takes no other entry with it", async () => {
  const cloud = await startTestCloud();
  const account = await createAccountClient(() => cloud).signUp("ada@example.test");
  const controlPlane = createControlPlaneClient(cloud.controlPlaneUrl, async () => account.bearer);
  const register = (gatewayId: string) =>
    controlPlane.createGateway({ gatewayId, publicKey: "key", displayName: gatewayId });
  await register("a1");
  await cloud.operate("POST", "/signers", { email: "ada@example.test" });
  for (const name of NAMES.slice(1)) {
    await register(name);
    const { approvals } = await (await cloud.operate("GET", "")).json();
    await cloud.operate("POST", `/approvals/${approvals[0].id}`, { decision: "approved" });
    await register(name);
  }

  const app = await startApp({ settings: AFTER_SETUP, env: cloud.applicationEnv });
  const { page, api } = app;
  await openSettings(page, "General");
  await page.getByRole("link", { name: "Sign in" }).click();
  await page.getByLabel("Email address").fill("ada@example.test");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
  await page.keyboard.type(await cloud.mailedCode());
  await page.waitForURL(/#\/chat/);
  await walkOver(app, "other HQs", {
    open: () => openSettings(page, "General"),
    controls: () => mainButton(page, "Remove from account"),
    box: "Remove from account",
    held: async () =>
      ((await api.hqAccountGateways()) ?? [])
        .filter(({ status }) => status === "active")
        .map(({ gatewayId }) => gatewayId),
  });
});

async function walkOver(app: RunningApp, name: string, list: Omit<List, "fill">): Promise<void> {
  const { open, controls, folds, yes, switches, closesUp, held, close } = list;
  const { page } = app;
  await open(app);
  await controls(page)
    .or(folds?.(page) ?? controls(page))
    .first()
    .waitFor();
  const left = [...(await held(app))];
  const all = left.length;
  expect(all, name).toBeGreaterThan(2);
  const isLeft = (when: string) =>
    expect.poll(() => held(app), { message: `${name}, ${when}` }).toEqual(left);
  const next = () => controls(page).nth(switches ? all - left.length : 0);
  const answerBox = async () => {
    if (!list.box) return;
    await expect.poll(app.control.boxes).toHaveLength(1);
    await app.control.answerBox(list.box);
  };
  await folds?.(page).first().click();
  await next().evaluate((control) => control.scrollIntoView({ block: "center" }));

  // The next is pressed where it was seen, before the list could be looked at anew.
  const spots = [await seenSpotOf(next())];
  if (!folds && !closesUp && !list.box && all > 3) spots.push(await spotOf(controls(page).nth(1)));
  for (const spot of spots) {
    await pressAt(page, spot);
    if (yes) await pressAt(page, await spotOf(yes(page)));
    await answerBox();
    left.shift();
    await isLeft("by mouse");
  }
  if (list.isInMessageBox) return;
  for (const key of ["Space", "Enter"]) {
    await slip(page, key);
    await sleep(PACE_MS);
  }
  await isLeft("after a press with the mouse");

  await folds?.(page).first().press("Enter");
  if (yes) await next().press("Enter");
  await (yes?.(page) ?? next()).focus();
  await sleep(PACE_MS);
  await slip(page, "Enter", "Enter", "Space");
  await answerBox();
  left.shift();
  await isLeft("by keyboard");
  await close?.(app);
}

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

/** Runs in the page. */
async function whenMoved(element: Element): Promise<void> {
  const { top } = element.getBoundingClientRect();
  while (element.getBoundingClientRect().top === top) await new Promise(requestAnimationFrame);
}

test("who sets out as a list changes elsewhere presses what was there, or nothing", async () => {
  const app = await openChat(50);
  const { page, api } = app;
  const { fill, controls, held } = FOLLOW_UPS;
  await fill(app);
  await page.mouse.move(30, 30);
  for (const hasClosedUp of [false, true]) {
    await sleep(2 * NOTICED_MS);
    const left = (await held(app)).slice(0, -1);
    const aim = controls(page).nth(1);
    const spot = await spotOf(aim);
    const moved = aim.evaluate(whenMoved);
    const [chat] = (await api.chatListConversations()).items;
    const last = (await followUps(app)).at(-1);
    if (!chat || !last) return expect.unreachable();
    const { inputId, revision } = last;
    const ref = { id: chat.id, origin: "gateway" } as const;
    await api.chatRemoveFollowUp(ref, crypto.randomUUID(), inputId, revision);
    await page.getByText(last.text ?? "").waitFor({ state: "detached" });
    if (hasClosedUp) await moved;
    await pressAt(page, spot);
    await sleep(NOTICED_MS);
    expect([left, left.toSpliced(1, 1)]).toContainEqual(await held(app));
    await page.mouse.move(30, 30);
  }
});

test("the chats to choose from stay under the pointer", async () => {
  const app = await openChat(50);
  const { page, api } = app;
  await writeChats(app);
  await button(page, "Browse conversations").click();
  const chat = page.getByRole("option", { name: /^a/i }).nth(1);
  await chat.hover();
  const title = await chat.locator("[title]").getAttribute("title");
  const spot = await spotOf(button(page, `Delete ${title}`));
  const [newest] = (await api.chatListConversations()).items;
  if (!newest) return expect.unreachable();
  await api.chatDeleteConversation({ id: newest.id, origin: "gateway" }, newest.revision);
  await expect.poll(() => page.getByRole("option", { name: /^a/i }).count()).toBe(4);
  await pressAt(page, spot);
  await page.getByText(`Delete "${title}"?`).waitFor();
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

test("a sign-in waits for whoever comes back to it", async () => {
  const app = await openChat(50);
  const { page } = app;
  await openSettings(page, "AI Providers");
  await button(card(page, "Anthropic"), "Add Claude Login Key").click();
  await button(page, "Sign in with Claude").click();
  const code = page.getByLabel("Code from Claude");
  await code.waitFor();
  await page.mouse.click(10, 400);
  await sleep(NOTICED_MS);
  expect(await code.isVisible()).toBe(true);
  await page.keyboard.press("Escape");
  await code.waitFor({ state: "detached" });
});

test("words follow a chosen picture, in the message box and in a queued message", async () => {
  const app = await openChat(1);
  const { page } = app;
  await send(app, "/wait 3600");
  await button(page, "Cancel response").waitFor();
  await send(app, "then this");
  await button(page, /^Edit Follow Up/).click();
  await choosePictures(app, "Attach images to Follow Up");
  await page.getByRole("img", { name: "Editor attachment 1" }).waitFor();
  await page.keyboard.type(" and that");
  const editor = page.getByRole("textbox", { name: /^Edit Follow Up text/ });
  expect(await editor.inputValue()).toBe("then this and that");

  await choosePictures(app, "Choose image attachments");
  await page.getByRole("img", { name: "Attachment 1", exact: true }).waitFor();
  await page.keyboard.type("What is this?");
  expect(await messageBox(app).inputValue()).toBe("What is this?");
});
