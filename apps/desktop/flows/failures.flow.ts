import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { chooseForChat, conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { button } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";
import { sidebar } from "./support/work.ts";

const signal = (name: NodeJS.Signals) => (data: string) => {
  for (const pid of runningHqs(data)) process.kill(pid, name);
};

/** How an HQ goes away, and what brings it back; a killed one is started anew by itself. */
const ABSENCES = {
  killed: [signal("SIGKILL"), () => {}],
  frozen: [signal("SIGSTOP"), signal("SIGCONT")],
  "cut off": [
    (data: string) => playTrial(data, { http: [{ route: "*", drop: true }] }),
    (data: string) => playTrial(data, { speed: 50 }),
  ],
} as const;

test.each(Object.entries(ABSENCES))(
  "what failed for an HQ that was %s says so until it is back",
  async (_, [leave, comeBack]) => {
    const app = await openChat(50);
    const { page, home } = app;
    await send(app, "Plans");
    await endOfReply(app);
    await sidebar(app).getByTitle("Plans", { exact: true }).waitFor();

    await chooseForChat(app, "Plans", "Delete…");
    leave(home.data);
    await button(page, "Delete").click();
    const refusal = sidebar(app).getByRole("alert");
    await refusal.getByText(/^Could not delete the chat\. HQ offline/).waitFor();
    comeBack(home.data);
    await refusal.waitFor({ state: "detached" });
    expect((await app.api.chatListConversations()).items).toMatchObject([{ title: "Plans" }]);
    await chooseForChat(app, "Plans", "Delete…");
    await button(page, "Delete").click();
    await sidebar(app).getByTitle("Plans", { exact: true }).waitFor({ state: "detached" });
  },
);

test.each(Object.entries(ABSENCES))(
  "with an HQ that was %s a removed agent's mail still reads as sent",
  async (_, [leave, comeBack]) => {
    const app = await openChat(50);
    const { page, home } = app;
    await send(app, "/held-send");
    await button(conversation(app), "Send: Send an email to Ada").click();
    await conversation(app).getByText("Sent", { exact: true }).waitFor();
    await send(app, "/held-delete");
    await button(page, "Needs you, 1 item").waitFor();
    await endOfReply(app);
    const chat = page.url();

    await page.getByRole("link", { name: "Manage" }).click();
    await button(page, "Remove Robin").click();
    leave(home.data);
    const remove = button(page.getByRole("dialog"), "Remove");
    await remove.click();
    await sleep(5000);
    comeBack(home.data);
    // It may have been removed by the first press, whose answer was lost.
    const isGone = async () => {
      if (await remove.isEnabled({ timeout: 500 }).catch(() => false)) await remove.click();
      return (await page.getByRole("dialog").count()) === 0;
    };
    await expect.poll(isGone, { timeout: 60_000, interval: 1000 }).toBe(true);

    await page.evaluate((address) => location.assign(address), chat);
    await conversation(app).getByText("Sent", { exact: true }).waitFor();
    await conversation(app).getByText("Not deleted", { exact: true }).waitFor();
    expect(await button(page, /^Needs you/).count()).toBe(0);
  },
);

test("an agent that asks in the middle of a reply is in the inbox until it has its answer", async () => {
  const app = await openChat(50);
  const { page, home } = app;
  await send(app, "/ask");
  await button(page, "Needs you, 1 item").click();
  const card = page.getByRole("listitem", { name: "Robin asks: Which branch should I use?" });
  await card.waitFor();

  const [chat] = (await app.api.chatListConversations()).items;
  let revision = chat?.revision ?? 0;
  const rename = async (title: string) => {
    const ref = { id: chat?.id ?? "", origin: "gateway" } as const;
    ({ revision } = await app.api.chatRenameConversation(ref, revision, title));
    await sidebar(app).getByTitle(title, { exact: true }).waitFor();
  };
  for (const away of ["frozen", "cut off"] as const) {
    const [leave, comeBack] = ABSENCES[away];
    // The first news has the list read at once, the second two seconds later: then the HQ is gone.
    await rename(`Soon ${away}`);
    await rename(`Now ${away}`);
    leave(home.data);
    await page.getByText("Could not refresh this list.").waitFor({ timeout: 60_000 });
    comeBack(home.data);
    await page.getByText("Could not refresh this list.").waitFor({ state: "detached" });
    await card.waitFor();
  }
  await button(card, "Open chat").click();
  await button(conversation(app), "main").click();
  await conversation(app).getByText("And what is the release called?").waitFor();
  await button(page, "Needs you, 1 item").click();
  await page
    .getByRole("listitem", { name: "Robin asks: And what is the release called?" })
    .waitFor();

  // Nobody waits for the answer any more.
  ABSENCES.killed[0](home.data);
  await page.getByText("Nothing needs you now.").waitFor({ timeout: 60_000 });
});

test("what a running reply forbids is said until that has ended, or until it was read", async () => {
  const app = await openChat(1);
  const { page } = app;
  await send(app, "/wait 3600");
  const row = sidebar(app).getByTitle("Wait 3600", { exact: true });
  await row.waitFor();
  const refusal = sidebar(app).getByText("Stop the reply first.");
  const rename = async () => {
    await chooseForChat(app, "Wait 3600", "Rename");
    await page.keyboard.type("Ideas");
    await page.keyboard.press("Enter");
    await refusal.waitFor();
  };
  await rename();
  await button(sidebar(app), /^Dismiss/).click();
  await refusal.waitFor({ state: "detached" });
  await rename();
  await button(page, "Cancel response").click();
  await refusal.waitFor({ state: "detached" });

  await chooseForChat(app, "Wait 3600", "Rename");
  expect(await page.getByRole("textbox", { name: "Chat name" }).inputValue()).toBe("Ideas");
  await page.keyboard.press("Enter");
  await sidebar(app).getByTitle("Ideas", { exact: true }).waitFor();
});
