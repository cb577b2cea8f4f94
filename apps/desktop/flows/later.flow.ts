import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { HttpFault, Trial } from "../../hq/src/trials/trial-file.ts";
import type { ConversationRef } from "../src/shared/conversations.ts";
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
import { button, focusReaches } from "./support/controls.ts";
import { NOTICED_MS } from "./support/hand.ts";
import { hqFrames, hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

const DELAYS = [0, 600, 4000];

const said = (app: RunningApp, text: string) => conversation(app).getByText(text).waitFor();

async function chooseModel({ page }: RunningApp, name: string): Promise<void> {
  await page.getByTitle(/^Change model/).click();
  await page.getByRole("option", { name, exact: true }).click();
}

test.each(DELAYS)(
  "a message goes to the model, the effort and the folder chosen before it, where a change takes %i ms",
  async (delayMs) => {
    const app = await openChat(50);
    const { page, api, control, home } = app;
    await api.credentialsSet("anthropic-api-key:default", "one");
    await send(app, "Hello");
    await endOfReply(app);
    const folder = join(home.folder, `folder-${delayMs}`);
    mkdirSync(folder);
    const changes = ["PUT /agents/*", "PATCH /conversations/*"];
    playTrial(home.data, { speed: 50, http: changes.map((route) => ({ route, delayMs })) });

    await button(page, /^Effort/).click();
    await page.getByRole("option", { name: "High", exact: true }).click();
    await page.getByTitle("Set working directory").click();
    await page.getByRole("menuitem", { name: "Change directory…" }).click();
    await expect.poll(() => control.boxes()).toHaveLength(1);
    await control.chooseFolder(folder);
    await chooseModel(app, "Claude Opus 4.5");
    await messageBox(app).fill("Go on");
    let before = {};
    const noteBefore = async () => {
      if (hqFrames(home.data, "message").length < 2) return false;
      const [agent] = await api.agentsList();
      const { items } = await api.chatListConversations();
      before = { ...agent?.config, effort: items[0]?.effort };
      return true;
    };
    await messageBox(app).press("Enter");
    await expect.poll(noteBefore, { interval: 20 }).toBe(true);
    expect(before).toMatchObject({
      model: "anthropic/claude-opus-4.5",
      workspace: folder,
      effort: "high",
    });
    await said(app, "You wrote: “Go on”.");
  },
);

test.each(DELAYS)(
  "what is typed on in a chat that is archived goes into no other, where that takes %i ms",
  async (delayMs) => {
    const app = await openChat(50);
    const { page, home } = app;
    for (const text of ["Plans", "Notes"]) {
      await newChat(app);
      await send(app, text);
      await endOfReply(app);
    }
    playTrial(home.data, { http: [{ route: "POST /conversations/*/archive", delayMs }] });
    await messageBox(app).pressSequentially("Tell Ada", { delay: 60 });
    await page.keyboard.press("Control+Shift+A");
    await page.keyboard.type(" that I come", { delay: 60 });
    await page.getByText("Archived “Notes”").or(page.getByText('Archived "Notes"')).waitFor();
    await page.keyboard.type(" on Monday.", { delay: 60 });
    await page.keyboard.press("Enter");
    await page.keyboard.type("Thanks", { delay: 60 });
    await focusReaches(page.getByRole("heading", { name: "Plans" }));
    expect(await messageBox(app).inputValue()).toBe("");
    await page.keyboard.press("Escape");
    await page.keyboard.type("More plans");
    expect(await messageBox(app).inputValue()).toBe("More plans");
  },
);

const writing: Trial = {
  speed: 1,
  scenarios: {
    Essay: [{ say: "I write the essay." }, { waitMs: 5000 }],
    Letter: [{ say: "I write the letter." }, { waitMs: 600_000 }],
  },
};

test("a Steer reaches the reply that it is for, or comes back", async () => {
  const app = await openChat();
  const { page, home } = app;
  playTrial(home.data, writing);
  const press = async (text: string, key: string) => {
    await messageBox(app).fill(text);
    await page.keyboard.press("Control+Enter");
    await page.getByRole("dialog").waitFor();
    await page.keyboard.press(key);
  };
  await send(app, "Essay");
  await said(app, "I write the essay.");
  // It leaves only after the Follow Up, which the HQ takes when the essay is over.
  playTrial(home.data, { ...writing, commands: [{ type: "enqueue_input", hold: true }] });
  await press("Letter", "f");
  await press("Make it shorter", "s");
  await button(page, "Cancel response").waitFor({ state: "detached" });
  playTrial(home.data, writing);
  await unsent(app).getByText("The response ended before this message reached it.").waitFor();
  await button(unsent(app), "Send again").click();
  await expect
    .poll(() => hqFrames(home.data, "enqueue_input").map(({ behavior }) => behavior))
    .toEqual(["followUp", "steer", "auto"]);
});

test.each<[string, HttpFault]>([
  ["that the HQ refuses late", { route: "PUT /agents/*", delayMs: 600, status: 503 }],
  ["for which the HQ is away", { route: "*", drop: true }],
])("a change %s gives the message back that was meant for it", async (_, fault) => {
  const app = await openChat(50);
  const { page, home } = app;
  await messageBox(app).fill("Hello");
  playTrial(home.data, { http: [fault] });
  await chooseModel(app, "Llama 3.3 70B");
  await messageBox(app).press("Enter");
  await page.getByText(/^Could not change the model/).waitFor();
  playTrial(home.data, { speed: 50 });
  const reason = unsent(app).getByText(/a change that you made before it was not saved/);
  await reason.waitFor();
  await sleep(NOTICED_MS);
  await button(unsent(app), "Send again").click();
  await said(app, "You wrote: “Hello”.");
  expect(hqFrames(home.data, "message")).toHaveLength(1);
});

test("a Stop that gets lost goes out again, wherever the user is by then", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  const close = { code: 4429, reason: '{"retryAfterMs":1500}' };
  playTrial(home.data, { ...writing, commands: [{ type: "cancel", close, times: 1 }] });
  await send(app, "Letter");
  await said(app, "I write the letter.");
  await button(page, "Cancel response").click();
  await page.evaluate(() => {
    location.hash = "#/settings";
  });
  const status = async () => (await api.chatListConversations()).items[0]?.status;
  await expect.poll(status, { timeout: 15_000 }).toBe("idle");
});

test.each(DELAYS)(
  "a sub-agent hears what stood there when it was sent, where the HQ takes %i ms",
  async (delayMs) => {
    const app = await openChat();
    const { page, home } = app;
    const worker = {
      name: "Build",
      type: "builder",
      description: "Build it.",
      steps: [{ waitMs: 600_000 }],
      report: "Done.",
    };
    playTrial(home.data, {
      scenarios: { Delegate: [{ subagents: [worker] }] },
      http: [{ route: "POST /subagents/*/resume", delayMs }],
    });
    await send(app, "Delegate");
    await page
      .getByRole("article", { name: "Sub-agent Build" })
      .getByRole("button", { name: /^builder/ })
      .click();
    const box = page.getByPlaceholder("Type into this sub-agent's transcript…");
    await box.pressSequentially("In the attic");
    await page.keyboard.press("Control+Enter");
    await page.keyboard.type(", and keep the old", { delay: 30 });
    await page.keyboard.press("Control+Enter");
    await page.keyboard.type(" one, or del", { delay: 30 });
    const heard = () =>
      hqRequests(home.data, /^POST .*resume$/).map(
        ({ body }) => (body as { message: string }).message,
      );
    await expect.poll(heard).toEqual(["In the attic", ", and keep the old"]);
  },
);

test("half a change of a Follow Up isn't saved by itself when the HQ is back", async () => {
  const app = await openChat();
  const { page, home } = app;
  playTrial(home.data, writing);
  await send(app, "Letter");
  await said(app, "I write the letter.");
  await messageBox(app).fill("Tell Ada that I come");
  await page.keyboard.press("Control+Enter");
  await page.keyboard.press("f");
  await button(page, /^Edit Follow Up/).click();
  const editor = page.getByRole("textbox", { name: /^Edit Follow Up text/ });
  await editor.fill("Tell Ada that I won't come");
  playTrial(home.data, { ...writing, http: [{ route: "*", drop: true }] });
  const isAway = page.getByText(/HQ (is )?offline/).first();
  await isAway.waitFor();
  await button(page, "Save Follow Up").click();
  await page.getByRole("alert").waitFor();
  await editor.focus();
  await page.keyboard.press("End");
  await page.keyboard.type(", and then", { delay: 60 });
  playTrial(home.data, writing);
  await isAway.waitFor({ state: "detached" });
  await sleep(1500);
  const chat = (await app.api.chatListConversations()).items[0] as ConversationRef;
  const queued = async () =>
    (await app.api.chatGetInitialState(chat)).pendingInputs.map(({ text }) => text);
  expect(await queued()).toEqual(["Tell Ada that I come"]);
  await page.keyboard.type(" we meet", { delay: 60 });
  await button(page, "Save Follow Up").click();
  await expect.poll(queued).toEqual(["Tell Ada that I won't come, and then we meet"]);
});
