import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Trial } from "../../hq/src/trials/trial-file.ts";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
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
import { hqFrames } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { relayEnv as env, startRemoteHq } from "./support/remote-hq.ts";

/** Every answer that a message waits for takes this long. */
const slow = (delayMs: number): Trial => ({
  speed: 50,
  http: [{ route: "POST /conversations", delayMs }],
  commands: [
    { type: "message", delayMs },
    { type: "enqueue_input", delayMs },
  ],
});

const type = (app: RunningApp, text: string) =>
  messageBox(app).pressSequentially(text, { delay: 60 });

const chats = ({ page }: RunningApp) => page.getByRole("list", { name: "Chats with Robin" });

/** By chat, what the user has said there. */
async function said({ api }: RunningApp): Promise<string[]> {
  const { items } = await api.chatListConversations();
  const texts = items.map(async (chat) => {
    const { messages } = await api.chatGetInitialState(chat);
    return messages.flatMap(({ content }) => (content.type === "user" ? content.text : []));
  });
  return (await Promise.all(texts)).map((own) => own.join(", ")).sort();
}

test.each([0, 600, 3000])(
  "words reach the chat that they were written for, where answers take %i ms",
  async (ms) => {
    const app = await openChat();
    playTrial(app.home.data, slow(ms));
    for (const text of ["Plan my trip", "Tell a joke"]) {
      await newChat(app);
      await type(app, text);
      await messageBox(app).press("Enter");
    }
    await conversation(app).getByText("You wrote: “Tell a joke”.").waitFor();
    await expect.poll(() => said(app)).toEqual(["Plan my trip", "Tell a joke"]);
  },
);

test.each([0, 600, 3000])(
  "a routine isn't told what was meant for the user's own work, where answers take %i ms",
  async (ms) => {
    const app = await openChat();
    playTrial(app.home.data, {
      ...slow(ms),
      scenarios: {
        "Tidy up": [
          { say: "There are two old ones. Shall I delete them?" },
          { arrive: [{ origin: "routine", text: "Look around" }] },
        ],
        "Look around": [{ say: "I look around." }, { waitMs: 400_000 }],
      },
    });
    await send(app, "Tidy up");
    await type(app, "Yes, delete both");
    await conversation(app).getByText("I look around.").waitFor();
    await messageBox(app).press("Enter");
    await app.page.getByText("Follow-ups (1)").waitFor();
    const [input] = hqFrames(app.home.data, "enqueue_input").slice(-1);
    expect(input).toMatchObject({ text: "Yes, delete both", behavior: "followUp" });
    await conversation(app).getByText("You wrote: “Yes, delete both”.").waitFor();
  },
);

test("on the next day a chat shows from outside that it holds an unsent message", async () => {
  const app = await openChat(50);
  await send(app, "Plans");
  await endOfReply(app);
  await newChat(app);
  await send(app, "Notes");
  await endOfReply(app);
  await button(chats(app), "Plans").click();
  await conversation(app).getByText("You wrote: “Plans”.").waitFor();
  playTrial(app.home.data, { commands: [{ type: "message", ignore: true }] });
  await send(app, "Order ten");
  await button(chats(app), /^Notes/).click();
  await conversation(app).getByText("You wrote: “Notes”.").waitFor();
  // The application keeps it in memory for two seconds.
  await sleep(2500);

  const drafts = join(app.home.data, "drafts.json");
  const kept = readFileSync(drafts, "utf8");
  writeFileSync(drafts, kept.replaceAll(/"sentAt":\d+/g, '"sentAt":1'));
  await app.page.reload();
  await button(chats(app), /^Plans.* Unread$/).click();
  await unsent(app).getByText("Order ten").waitFor();
  await button(chats(app), /^Notes/).click();
  await button(chats(app), "Plans Not sent yet").waitFor();
});

/** Two computers with the same HQ. */
async function startTwoComputers() {
  const { fields } = await startRemoteHq("Robin");
  const start = async () => {
    const app = await startApp({ settings: AFTER_SETUP, env });
    await app.api.gatewayConnectionSaveRelay({
      managementBaseUrl: fields["Management URL"],
      managementToken: fields["Management token"],
      chatToken: fields["Chat token"],
      relayCredential: fields["Relay credential"],
    });
    await app.page.getByText("Robin", { exact: true }).first().waitFor();
    return app;
  };
  return [await start(), await start()] as const;
}

test("two who begin a chat at two computers don't write in one", async () => {
  const [laptop, desktop] = await startTwoComputers();
  await newChat(laptop);
  await conversation(laptop).waitFor();
  await type(laptop, "Dear");
  await newChat(desktop);
  await conversation(desktop).waitFor();
  await send(desktop, "Plans");
  await endOfReply(desktop);
  await type(laptop, " Wren");
  await messageBox(laptop).press("Enter");
  await conversation(laptop).getByText("You wrote: “Dear Wren”.").waitFor();
  expect(await said(desktop)).toEqual(["Dear Wren", "Plans"]);

  await type(laptop, "Half a thought");
  await sleep(2500);
  await laptop.end();
  const { items } = await desktop.api.chatListConversations();
  for (const chat of items) await desktop.api.chatDeleteConversation(chat, chat.revision);
  const again = await startApp({ home: laptop.home, env });
  await again.page.getByText(/deleted elsewhere\. Your unsent message is kept/).waitFor();
  await newChat(again);
  await expect.poll(() => messageBox(again).inputValue()).toBe("Half a thought");
});
