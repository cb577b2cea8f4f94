import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { Step, SubagentTask } from "../../hq/src/agent/steps.ts";
import { conversation, endOfReply, messageBox, openChat, send } from "./support/chat.ts";
import { focusReaches, hasFocus } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

const longStep: Step = {
  tool: { name: "bash", input: { command: "make all" }, result: "Built.", seconds: 6000 },
};
const builder: SubagentTask = {
  name: "Build",
  type: "builder",
  description: "Build everything.",
  steps: [{ say: "I begin with the libraries." }, longStep],
  report: "Built.",
};
const namer: SubagentTask = {
  name: "Name",
  type: "namer",
  description: "Name the branch.",
  oneShot: true,
  steps: [{ ask: { question: "Which prefix?" } }, { ask: { question: "Which name?" } }],
  report: "## The branch has its name",
};

test("two sub-agents are counted, watched, answered after a reload, and stopped", async () => {
  const app = await openChat();
  const { page, home } = app;
  const trial = { speed: 20, scenarios: { Delegate: [{ subagents: [builder, namer] }] } };
  playTrial(home.data, trial);
  await send(app, "Delegate");
  const strip = page.getByRole("region", { name: "Sub-agents at work" });
  await strip.getByText("2 agents · 1 running · 1 waiting").waitFor();

  const building = page.getByRole("article", { name: "Sub-agent Build" });
  await building.getByRole("button", { name: /^builder/ }).click();
  await building.getByText("I begin with the libraries.", { exact: true }).waitFor();
  await building.getByText("make all").waitFor();
  expect(await building.getByRole("button", { name: /Stop/ }).count()).toBe(0);

  const naming = page.getByRole("article", { name: "Sub-agent Name" });
  const answer = async (question: string, text: string) => {
    await naming.getByRole("paragraph").getByText(question, { exact: true }).waitFor();
    const box = naming.getByPlaceholder("Answer this sub-agent…");
    await expect.poll(() => box.inputValue()).toBe("");
    await box.fill(text);
    await naming.getByRole("button", { name: "Send" }).click();
  };
  await answer("Which prefix?", "fix");
  await naming.getByRole("paragraph").getByText("Which name?").waitFor();
  await page.reload();
  await strip.getByText("2 agents · 1 running · 1 waiting").waitFor();
  await answer("Which name?", "dates");
  await conversation(app).getByText("2 agents · 1 running · 1 done").waitFor();
  await focusReaches(messageBox(app));
  await naming.getByRole("button", { name: /^namer/ }).click();
  await naming.getByText("You chose “dates”.").waitFor();
  await naming.getByText("This sub-agent has finished — no further messages.").waitFor();

  const toggle = page.getByRole("button", { name: "Toggle sub-agent panel" });
  await toggle.click();
  const panel = page.getByRole("complementary", { name: "Sub-agents" });
  await panel.getByText("The branch has its name", { exact: true }).waitFor();
  const body = { code: "validation_failed", error: "It is writing a file.", retryable: false };
  playTrial(home.data, {
    ...trial,
    http: [{ route: "POST /subagents/*/stop", status: 409, body, times: 1 }],
  });
  await panel.getByRole("button", { name: "Stop" }).click();
  await panel.getByRole("status").getByText(body.error, { exact: true }).waitFor();
  await panel.getByRole("button", { name: "Stop" }).click();
  await panel.getByText("Cancelled").waitFor();
  await strip.waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await panel.waitFor({ state: "detached" });
  expect(await hasFocus(toggle)).toBe(true);
  await endOfReply(app);

  await send(app, "/subagent-background");
  await conversation(app).getByText("I have read its report.").waitFor();
  const background = page.getByRole("article", { name: "Sub-agent Find the dates" });
  await background.getByRole("button", { name: /^explorer Done/ }).waitFor();
});

test("a goal is paused, edited, resumed and cleared, and a conflict says so", async () => {
  const app = await openChat(1);
  const { page, api, home } = app;
  await send(app, "/goal Tidy the dates");
  const band = page.getByRole("region", { name: /^Goal: / });
  const stateIs = (label: string | RegExp) => band.getByText(label, { exact: true }).waitFor();
  const press = (name: string) => band.getByRole("button", { name, exact: true }).click();
  await press("Pause");
  await stateIs("Paused");
  await endOfReply(app);
  await press("Show goal details");
  await band.getByText("You paused the goal.").waitFor();
  await press("Edit");
  await band.getByLabel("Objective").fill("Tidy the times");

  // Another device changes the goal, and the page doesn't get to read that.
  playTrial(home.data, { http: [{ route: "GET /conversations/*/goal", status: 503 }] });
  const [chat] = (await api.chatListConversations()).items;
  const [goal] = (await api.goalsList(chat?.agentId ?? ""))?.items ?? [];
  if (!goal) throw new Error("The HQ lists no goal.");
  await api.goalCommand(goal.conversationId, {
    agentId: goal.agentId,
    requestId: randomUUID(),
    goalId: goal.id,
    expectedControlRevision: goal.controlRevision,
    operation: { type: "edit", objective: "Tidy the names" },
  });
  await band.getByRole("alert").waitFor();
  await press("Save");
  await band.getByText("The goal changed. Try again.").waitFor();
  expect(await band.getByLabel("Objective").inputValue()).toBe("Tidy the times");

  playTrial(home.data, {});
  await press("Save");
  await band.getByLabel("Objective").waitFor({ state: "detached" });
  await band.getByTitle("Tidy the times").waitFor();
  await press("Resume");
  await stateIs(/^(Working|Checking result)$/);
  await press("Clear");
  await band.getByText("Clear this goal? The agent stops working on it.").waitFor();
  // It has come under the pointer, where it is pressed only once it could be seen.
  await page.waitForTimeout(600);
  await press("Clear");
  await band.waitFor({ state: "detached" });
  await endOfReply(app);

  playTrial(home.data, { speed: 100 });
  await send(app, "/goal Tidy the rest");
  await stateIs("Completed");
  await endOfReply(app);
  await send(app, "/todo");
  const tasks = page.getByRole("region", { name: "Tasks" });
  await tasks.getByText("3/3 completed").waitFor();
  await press("Dismiss goal");
  await band.waitFor({ state: "detached" });
  await tasks.getByRole("button", { name: "Dismiss task list" }).click();
  await tasks.waitFor({ state: "detached" });
  await endOfReply(app);
  await send(app, "/todo");
  await tasks.waitFor();
});

test("a thread opens in its panel and is resumed, paused and closed", async () => {
  const app = await openChat(50);
  const { page, api, home } = app;
  await send(app, "/thread");
  const paused = page.getByRole("article", { name: "Paused thread" });
  await paused.getByText("Resume allows 6 more replies.").waitFor();

  // Trying again after a failed Close must not set the agents going.
  playTrial(home.data, { http: [{ route: "POST /threads/*/close", status: 503, times: 1 }] });
  await paused.getByRole("button", { name: "Close thread" }).click();
  await paused.getByRole("button", { name: "Try again" }).click();
  await paused.getByRole("button", { name: "Open thread" }).click();
  const panel = (state: string) =>
    page.getByRole("complementary", { name: `Thread with Robin and Robin's colleague, ${state}` });
  await panel("paused").getByText("Not sent: the thread is paused").waitFor();
  expect(hqRequests(home.data, /^POST .*\/resume$/)).toEqual([]);

  // Who is off gets the message later.
  for (const { id } of await api.agentsList()) await api.agentsDisable(id);
  await panel("paused").getByRole("button", { name: "Resume" }).click();
  await paused.waitFor({ state: "detached" });
  await panel("open")
    .getByText(/^Queued until .* is enabled$/)
    .waitFor();
  const sent = await panel("open").getByRole("listitem").count();
  for (const { id } of await api.agentsList()) await api.agentsEnable(id);
  await expect.poll(() => panel("open").getByRole("listitem").count()).toBeGreaterThan(sent);
  await panel("open").getByRole("button", { name: "Pause thread" }).click();
  await panel("paused").getByText("Paused by you.").waitFor();
  await panel("paused").getByRole("button", { name: "Close thread", exact: true }).click();
  await panel("closed").waitFor();
  await page.keyboard.press("Escape");
  await panel("closed").waitFor({ state: "detached" });
  await conversation(app).getByText("Closed by you. A new message starts a new thread.").waitFor();
});
