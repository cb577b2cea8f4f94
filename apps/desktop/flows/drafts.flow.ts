import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { openAgent } from "./support/agent-page.ts";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
import { conversation, messageBox, startChat } from "./support/chat.ts";
import { mainButton } from "./support/controls.ts";
import { relayEnv, startRemoteHq } from "./support/remote-hq.ts";

const prompt = ({ page }: RunningApp) => page.getByRole("textbox", { name: "System Prompt" });

const picture = ({ page }: RunningApp) => page.getByRole("img", { name: "Attachment 1" });

const holds = (app: RunningApp, text: string) =>
  expect.poll(() => messageBox(app).inputValue()).toBe(text);

test("what was typed outlives a reload, a lost page and a killed application", async () => {
  const app = await startChat();
  const { page, control } = app;
  await openAgent(page, "Robin", "Configuration");
  await mainButton(page, /^System Prompt/).click();
  await prompt(app).fill("Answer in verse.");
  await mainButton(page, "Chat").click();
  await messageBox(app).fill("Half a thought");
  await page.reload();
  await holds(app, "Half a thought");
  await messageBox(app).pressSequentially(" more");
  await holds(app, "Half a thought more");

  await messageBox(app).fill("A whole thought");
  await page.locator("input[type=file]").setInputFiles("apps/desktop/build/icon.png");
  await picture(app).waitFor();
  await sleep(1000);
  await control.killPage();
  await expect
    .poll(() => control.evaluate("document.querySelector('[aria-label=Message]')?.value"))
    .toBe("A whole thought");
  await app.end();

  const again = await startApp({ home: app.home });
  await openAgent(again.page, "Robin", "Configuration");
  await mainButton(again.page, /^System Prompt.*Not saved/).click();
  expect(await prompt(again).inputValue()).toBe("Answer in verse.");
  await mainButton(again.page, "Cancel").click();
  await mainButton(again.page, "Chat").click();
  await holds(again, "A whole thought");
  await messageBox(again).press("Enter");
  await conversation(again)
    .getByText("You wrote: “A whole thought”. I also got your picture.")
    .waitFor();
  await again.page.reload();
  await holds(again, "");
  expect(await picture(again).count()).toBe(0);

  const drafts = () => readFileSync(join(app.home.data, "drafts.json"), "utf8");
  await expect.poll(drafts).not.toMatch(/verse|thought/);
});

test("each HQ has its own, and gives it back", async () => {
  const ada = await startRemoteHq("Ada");
  const app = await startApp({ settings: AFTER_SETUP, env: relayEnv });
  await mainButton(app.page, /^Robin/).click();
  await messageBox(app).fill("For this computer");
  await app.api.gatewayConnectionSaveRelay({
    managementBaseUrl: ada.fields["Management URL"],
    managementToken: ada.fields["Management token"],
    chatToken: ada.fields["Chat token"],
    relayCredential: ada.fields["Relay credential"],
  });
  // Ada comes up under the resting pointer, where Robin was: a click at once would still mean him.
  await app.page.mouse.move(0, 0);
  await mainButton(app.page, /^Ada/).click();
  await holds(app, "");
  await messageBox(app).fill("For Ada");
  await app.api.gatewayConnectionUseLocal();
  await holds(app, "For this computer");
});
