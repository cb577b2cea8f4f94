import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openAgent } from "./support/agent-page.ts";
import { startApp } from "./support/app.ts";
import { conversation, endOfReply, send } from "./support/chat.ts";
import { startTestCloud } from "./support/cloud.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { playTrial } from "./support/hq-trial.ts";
import { character, openOffice } from "./support/office.ts";
import { openSettings } from "./support/settings.ts";

/** `npm run tour` names the folder of the README's pictures. */
const { TOUR_PICTURES } = process.env;

test("the README's tour can be followed step by step", async () => {
  const cloud = await startTestCloud();
  const app = await startApp({
    env: { ...cloud.applicationEnv, ORVANTA_HQ_FIRST_AGENT: "" },
  });
  const { page, control } = app;
  await page.setViewportSize({ width: 1280, height: 800 });

  // 1. Set up
  await signUp(page, cloud);
  await nameHq(page, "Attic");
  await skipPhone(page);
  await page.getByRole("button", { name: "Continue with Anthropic" }).click();
  await page.getByLabel("API key").fill("any text");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Add your first agent" }).click();
  playTrial(app.home.data, { speed: 3 });

  // 2. Make an agent
  await page.getByLabel(/name/i).first().fill("Scout");
  await page.getByRole("button", { name: "Create and open chat" }).click();

  // 3. Chat
  await send(app, "/tools");
  await conversation(app)
    .getByText(/^\S+ in · \S+ out$/)
    .waitFor();
  await endOfReply(app);
  await send(app, "/subagents");
  await conversation(app).getByText("2 agents · 2 done").waitFor();
  await endOfReply(app);

  // 4. Hire a crew
  await send(app, "/crewlet");
  await conversation(app).getByText("have moved in").waitFor();
  await endOfReply(app);
  await openOffice(app);
  await character(app, /^Otto, Running/).waitFor();
  await character(app, /^Pablo, Needs you/).waitFor();
  await picture(page, "office");
  await character(app, /^Otto/).click();
  await conversation(app).waitFor();

  // 5. Answer what waits
  await page.keyboard.press("Control+j");
  const inbox = page.getByRole("list", { name: "Needs you" });
  await inbox.getByRole("button", { name: /^Send:/ }).click();
  await inbox.getByText("Sent", { exact: true }).waitFor();

  // 6. Look into an agent
  await openAgent(page, "Juno", "Work");
  await page
    .getByText(/^Every /)
    .first()
    .waitFor();
  await picture(page, "agent");

  // 7. Settings
  for (const name of ["Connectors (MCP)", "Messaging Apps", "Devices", "General"]) {
    await openSettings(page, name);
  }
  await page.getByLabel("Show the companion").click();
  await expect.poll(control.windows).toHaveLength(2);

  // 8. Break it
  await page.getByRole("navigation", { name: "Main" }).getByText("Tools", { exact: true }).click();
  await conversation(app).getByText("have moved in").waitFor();
  await conversation(app).getByText("/tools", { exact: true }).scrollIntoViewIfNeeded();
  await picture(page, "chat");
  await send(app, "/lost-connection");
  await expect
    .poll(() =>
      conversation(app)
        .getByText(/^1\.8k in · \S+ out$/)
        .count(),
    )
    .toBe(4);
});

async function picture(page: Page, name: string): Promise<void> {
  if (!TOUR_PICTURES) return;
  await page.mouse.move(640, 0);
  // Until what has just appeared stands still.
  await page.waitForTimeout(1000);
  await page.screenshot({ path: join(TOUR_PICTURES, `${name}.png`) });
}
