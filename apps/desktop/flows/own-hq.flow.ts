import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type RunningApp, startApp, startedAnew } from "./support/app.ts";
import { conversation, endOfReply, send } from "./support/chat.ts";
import { startTestCloud, type TestCloud } from "./support/cloud.ts";
import { button } from "./support/controls.ts";
import { nameHq, signIn, signUp, skipPhone } from "./support/first-run.ts";
import { openSettings } from "./support/settings.ts";

const patience = { timeout: 60_000 };

async function finishSetup({ page }: RunningApp, name: string): Promise<void> {
  await nameHq(page, name);
  await skipPhone(page);
  await button(page, "Do this later").click();
  await button(page, "Open orvanta").click();
}

async function talk(app: RunningApp, text: string): Promise<void> {
  await button(app.page, "Robin").hover();
  await button(app.page, "New chat with Robin").click();
  await conversation(app).waitFor();
  await send(app, text);
  await endOfReply(app);
}

const changeAccount = async ({ page }: RunningApp) => {
  await openSettings(page, "General");
  await button(page, "Sign out").click();
  await page.getByRole("link", { name: "Sign in" }).first().click();
};

/** The application begins anew by itself, with this chat of the account's own HQ. */
async function comesBackTo(app: RunningApp, cloud: TestCloud, email: string, chat: string) {
  await changeAccount(app);
  await signIn(app.page, cloud, email);
  const own = await startedAnew(app);
  await own.page.getByRole("tab", { name: chat }).waitFor(patience);
  await conversation(own).getByText(`You wrote: “${chat}”.`).waitFor(patience);
  return own;
}

test("whoever signs in again finds the own HQ, also where the application's folder was cleared", async () => {
  const cloud = await startTestCloud();
  // With its folders where a user has them.
  const env = { ...cloud.applicationEnv, KM_DATA_DIR: "" };
  const first = await startApp({ env });
  await signUp(first.page, cloud);
  await finishSetup(first, "Ada's Mac");
  await talk(first, "Hello Ada");

  await changeAccount(first);
  await signUp(first.page, cloud, "bob@example.test");
  // Signed out, the agents on this Mac are there for whoever sits before it.
  await button(first.page, "Sign out").click(patience);
  await button(first.page, "Robin").first().waitFor(patience);
  await signIn(first.page, cloud, "bob@example.test");
  const anew = button(first.page, "Set up a new HQ");
  await anew.waitFor(patience);
  // The page may be gone before the click is told as done.
  await anew.click().catch(() => {});
  const second = await startedAnew(first);
  await finishSetup(second, "Bob's Mac");
  await talk(second, "Hello Bob");

  const third = await comesBackTo(second, cloud, "ada@example.test", "Hello Ada");
  const fourth = await comesBackTo(third, cloud, "bob@example.test", "Hello Bob");
  await fourth.end();

  // Of several HQs the application doesn't pick one by itself: the account tells whose each is.
  rmSync(join(first.home.folder, ".orvanta/desktop"), { recursive: true });
  const app = await startedAnew(await startApp({ home: first.home, env }));
  await button(app.page, "Robin").first().waitFor(patience);
  expect((await app.api.chatListConversations()).items).toMatchObject([{ title: "Hello Bob" }]);
});
