import { expect, test } from "vitest";
import type { SubagentTask } from "../../hq/src/agent/steps.ts";
import { openAgent } from "./support/agent-page.ts";
import { startApp } from "./support/app.ts";
import { conversation, endOfReply, letHqRoute, send } from "./support/chat.ts";
import { startTestCloud } from "./support/cloud.ts";
import { button, mainButton } from "./support/controls.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { hqFrames, hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { openSettings } from "./support/settings.ts";

const namer: SubagentTask = {
  name: "Name",
  type: "namer",
  description: "Name the branch.",
  steps: [{ ask: { question: "Which prefix?" } }, { ask: { question: "Delete the old branch?" } }],
  report: "It has its name.",
};
const scenarios = { Delegate: [{ subagents: [namer] }] };

test.each([
  ["a plain HQ", "yes"],
  ["the usual one", ""],
])("the first day with %s: each word arrives once", async (_hq, plain) => {
  const cloud = await startTestCloud();
  const app = await startApp({ env: { ...cloud.applicationEnv, ORVANTA_HQ_PLAIN: plain } });
  const { page, home, api } = app;
  await signUp(page, cloud);
  await nameHq(page, "Attic Mac");
  await skipPhone(page);
  await button(page, "Continue with Anthropic").click();
  await page.getByLabel("API key").fill("sk-ant-secret");
  await page.getByLabel("API key").press("Enter");
  await page.getByRole("heading", { name: "You are all set" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Provider key added").waitFor();
  await page.keyboard.type("Ada");
  await button(page, "Create and open chat").click();
  await send(app, "Hello");
  await conversation(app).getByText("You wrote: “Hello”.").waitFor();
  await endOfReply(app);

  // It takes longer than anybody would expect, and asks the next question meanwhile.
  playTrial(home.data, {
    speed: 20,
    scenarios,
    http: [{ route: "POST /subagents/*/resume", delayMs: 12_000, times: 1 }],
  });
  await send(app, "Delegate");
  const naming = page.getByRole("article", { name: "Sub-agent Name" });
  const answer = async (question: string, text: string) => {
    await naming.getByRole("paragraph").getByText(question, { exact: true }).waitFor();
    const box = naming.getByPlaceholder("Answer this sub-agent…");
    await expect.poll(() => box.inputValue()).toBe("");
    await box.fill(text);
    await button(naming, "Send").click();
  };
  await answer("Which prefix?", "fix");
  await answer("Delete the old branch?", "no");
  await endOfReply(app);
  const told = hqRequests(home.data, /^POST .*resume$/).map(({ body }) => body);
  expect(told).toMatchObject([{ message: "fix" }, { message: "no" }]);

  playTrial(home.data, {});
  await letHqRoute(app);
  await send(app, "/wait 3600");
  await conversation(app).getByText("think about it").waitFor();
  await send(app, "use the blue one");
  await conversation(app).getByText("use the blue one", { exact: true }).waitFor();
  await expect.poll(() => page.locator("form[data-sending]").count()).toBe(0);
  expect(hqFrames(home.data, "enqueue_input")).toHaveLength(1);
  await button(page, "Cancel response").click();
  await endOfReply(app);

  await openAgent(page, "Ada", "Skills");
  await mainButton(page, "Skill directories").click();
  await page.getByLabel("Extra skill directories").fill("/skills");
  await mainButton(page, "Save paths").click();
  await expect.poll(() => hqRequests(home.data, /^PATCH .*skills\/config/)).toHaveLength(1);

  await openSettings(page, "Chat");
  await page.getByRole("radio", { name: "Always ask" }).click();
  await expect.poll(async () => (await api.messageRoutingGetConfig()).config.mode).toBe("ask");
});
