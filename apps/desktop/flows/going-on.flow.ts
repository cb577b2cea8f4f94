import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Trial } from "../../hq/src/trials/trial-file.ts";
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

/** 80 words a minute. */
const PER_KEY = { delay: 150 };

const later = (delayMs: number, times?: number): Trial["commands"] => [
  { type: "message", delayMs, times },
  { type: "enqueue_input", delayMs, times },
];
const busy = { code: "unavailable", error: "Busy for a moment.", retryable: true } as const;
const signal = ({ home }: RunningApp, name: NodeJS.Signals) => {
  for (const pid of runningHqs(home.data)) process.kill(pid, name);
};

test.each<{ what: string; trial?: Trial; mishap?: (app: RunningApp) => Promise<void> | void }>([
  { what: "answers at once" },
  { what: "answers after 0.4 s", trial: { commands: later(400) } },
  { what: "answers after 2 s", trial: { commands: later(2000) } },
  { what: "answers after 20 s", trial: { commands: later(20_000, 1) } },
  {
    what: "refuses now and then",
    trial: {
      commands: [
        { type: "message", refuse: busy, times: 1 },
        { type: "enqueue_input", refuse: busy, times: 2 },
      ],
    },
  },
  { what: "is killed", mishap: (app) => signal(app, "SIGKILL") },
  {
    what: "freezes",
    mishap: async (app) => {
      signal(app, "SIGSTOP");
      await sleep(8000);
      signal(app, "SIGCONT");
    },
  },
  {
    what: "loses its lines",
    trial: {
      commands: [
        { type: "message", close: { code: 1011 }, times: 1 },
        { type: "enqueue_input", close: { code: 4429 }, times: 1 },
      ],
    },
  },
])("whoever types on while the HQ $what finds each message once and in order", async (given) => {
  const app = await openChat(50);
  const { page } = app;
  await send(app, "Hello");
  await endOfReply(app);
  const chat = (await app.api.chatListConversations()).items[0];
  if (!chat) throw new Error("There is no chat");
  playTrial(app.home.data, { speed: 50, ...given.trial });

  const type = (text: string) => messageBox(app).pressSequentially(text, PER_KEY);
  const say = async (text: string) => {
    await type(text);
    await page.keyboard.press("Enter");
  };
  await page.locator("input[type=file]").setInputFiles("apps/desktop/build/icon.png");
  await say("look");
  const mishap = Promise.resolve(given.mishap?.(app));
  await say("why");
  await say("ok");
  await type("Order ten");
  for (const _ of "ten") await page.keyboard.press("Backspace", PER_KEY);
  await say("three");
  await newChat(app);
  await expect.poll(() => messageBox(app).inputValue()).toBe("");
  await page.getByRole("tab").first().click();
  await conversation(app).getByText("You wrote: “Hello”.").waitFor();
  await say("thanks");
  await type("and n");
  await mishap;

  const sent = ["Hello", "look", "why", "ok", "Order three", "thanks"];
  const held = async () => {
    const { messages, pendingInputs } = await app.api.chatGetInitialState(chat);
    const said = messages.flatMap(({ content }) => (content.type === "user" ? content : []));
    return [...said, ...pendingInputs].map(
      ({ text, images = [] }) => text + "*".repeat(images.length),
    );
  };
  await expect.poll(held, { timeout: 150_000 }).toEqual(sent.with(1, "look*"));
  await endOfReply(app);
  expect(await messageBox(app).inputValue()).toBe("and n");
  const shown = await conversation(app)
    // When a reply begins while a message is on its way, that may go out again as a "Follow Up".
    .getByRole("article", { name: /^Your|^Auto-|^Follow Up/ })
    .allInnerTexts();
  expect(shown.map((text) => text.split("\n").at(-1))).toEqual(sent);
  expect(await unsent(app).count()).toBe(0);
});

test("what is written while the follow-ups wait goes out after them", async () => {
  const app = await openChat(5);
  const { page } = app;
  await send(app, "/wait 3600");
  await button(page, "Cancel response").waitFor();
  await send(app, "then one");
  const followUps = page.getByText("Follow-ups (1)");
  await followUps.waitFor();
  await button(page, "Cancel response").click();
  await button(page, "Resume Follow Ups").waitFor();
  for (const text of ["two", "three"]) {
    await messageBox(app).pressSequentially(text);
    await page.keyboard.press("Enter");
  }
  expect(await messageBox(app).inputValue()).toBe("");
  await unsent(app).getByText("Your Follow Ups wait").waitFor();
  expect(await unsent(app).getByRole("listitem").count()).toBe(2);

  await button(page, "Resume Follow Ups").click();
  await unsent(app).waitFor({ state: "detached" });
  const said = conversation(app).getByRole("article", { name: /^Your|^Auto-|^Follow/ });
  await expect
    .poll(async () => (await said.allInnerTexts()).map((text) => text.split("\n").at(-1)))
    .toEqual(["/wait 3600", "then one", "two", "three"]);
});

test("the first message of a chat that the HQ is still making outlives the page", async () => {
  const app = await openChat(50);
  const { page } = app;
  await send(app, "Hello");
  await endOfReply(app);
  signal(app, "SIGSTOP");
  await newChat(app);
  await messageBox(app).fill("Order three");
  await page.keyboard.press("Enter");
  await page.getByRole("main").getByText("Order three").waitFor();
  await page.reload();
  signal(app, "SIGCONT");
  await button(page, /^Order three/).click();
  await conversation(app).getByText("You wrote: “Order three”.").waitFor();
});
