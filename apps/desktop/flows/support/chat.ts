import type { Locator } from "playwright-core";
import { expect } from "vitest";
import { type RunningApp, startApp } from "./app.ts";
import { playTrial } from "./hq-trial.ts";

/** The application with a new chat open, whose agent speaks and works so many times faster. */
export async function startChat(speed = 20): Promise<RunningApp> {
  const app = await startApp({ settings: { setupCompletedAt: "2026-01-01T00:00:00Z" } });
  playTrial(app.home.data, { speed });
  await app.page
    .getByRole("main")
    .getByRole("button", { name: /^Robin/ })
    .click();
  await conversation(app).waitFor();
  return app;
}

export const messageBox = ({ page }: RunningApp): Locator =>
  page.getByRole("textbox", { name: "Message" });

export const conversation = ({ page }: RunningApp): Locator =>
  page.getByRole("region", { name: "Conversation" });

/** Once the message before is on its way. */
export async function send(app: RunningApp, text: string): Promise<void> {
  await expect.poll(() => messageBox(app).inputValue()).toBe("");
  await messageBox(app).fill(text);
  await messageBox(app).press("Enter");
}

export const endOfReply = ({ page }: RunningApp): Promise<void> =>
  page.getByRole("button", { name: "Cancel response" }).waitFor({ state: "detached" });
