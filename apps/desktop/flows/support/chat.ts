import type { Locator } from "playwright-core";
import { expect } from "vitest";
import { AFTER_SETUP, type RunningApp, startApp } from "./app.ts";
import { button, mainButton } from "./controls.ts";
import { playTrial } from "./hq-trial.ts";
import { sharedApp } from "./shared.ts";

/** The shared application with a new chat open, whose agent speaks and works so many times faster. */
export const openChat = async (speed?: number): Promise<RunningApp> =>
  withChat(await sharedApp(), speed);

/** The same in an application of its own, for a test that needs a start or an end. */
export const startChat = async (speed?: number): Promise<RunningApp> =>
  withChat(await startApp({ settings: AFTER_SETUP }), speed);

async function withChat(app: RunningApp, speed = 20): Promise<RunningApp> {
  playTrial(app.home.data, { speed });
  await letHqRoute(app);
  await mainButton(app.page, /^Robin/).click();
  await conversation(app).waitFor();
  return app;
}

/** Without this key the HQ asks how each message is to reach a running reply. */
export const letHqRoute = ({ api }: RunningApp): Promise<void> =>
  api.credentialsSet("openrouter-api-key:default", "a");

/** Through the agent's row in the sidebar. */
export async function newChat({ page }: RunningApp, agent = "Robin"): Promise<void> {
  // Its name goes on with what the agent does.
  const row = page.getByRole("navigation", { name: "Main" }).getByRole("button", { name: agent });
  await row.first().hover();
  await button(page, `New chat with ${agent}`).click();
}

/** From its menu in the sidebar. By key, since a row may move just before a click, which then does nothing. */
export async function chooseForChat(
  { page }: RunningApp,
  title: string,
  entry: string,
): Promise<void> {
  await page.getByRole("navigation").getByTitle(title, { exact: true }).hover();
  await button(page, `More for ${title}`).press("Enter");
  await page.getByRole("menuitem", { name: entry }).press("Enter");
}

export const messageBox = ({ page }: RunningApp): Locator =>
  page.getByRole("textbox", { name: "Message" });

export const conversation = ({ page }: RunningApp): Locator =>
  page.getByRole("region", { name: "Conversation" });

/** Messages that came back or are held up. */
export const unsent = ({ page }: RunningApp): Locator =>
  page.getByRole("list", { name: "Not sent yet" });

/** Only once the HQ has taken a message does its reply run. */
const isTaken = ({ page }: RunningApp): Promise<void> =>
  expect.poll(() => page.locator("form[data-sending]").count()).toBe(0);

/** Once the message before is on its way. */
export async function send(app: RunningApp, text: string): Promise<void> {
  await isTaken(app);
  await messageBox(app).fill(text);
  // After a start it can be written before it can be sent.
  await expect.poll(() => button(app.page, "Send message").isEnabled()).toBe(true);
  await messageBox(app).press("Enter");
}

export async function endOfReply(app: RunningApp): Promise<void> {
  await isTaken(app);
  await button(app.page, "Cancel response").waitFor({ state: "detached" });
}
