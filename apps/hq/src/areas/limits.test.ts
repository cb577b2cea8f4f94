import type { AutonomyStatus, RoutineRecord } from "@orvanta/desktop/shared/work.ts";
import { expect, onTestFinished, test } from "vitest";
import { messageTo, startTestHq } from "../testing/test-hq.ts";

async function startLimited(dailyLimitUsd: number) {
  const hq = await startTestHq({ speed: 200 });
  onTestFinished(hq.remove);
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  const agent = `/agents/${conversation.agentId}`;
  const setLimit = (dailyLimitUsd: number) =>
    hq.request("PATCH", `${agent}/autonomy`, { dailyLimitUsd });
  await setLimit(dailyLimitUsd);
  return {
    hq,
    agent,
    conversation,
    setLimit,
    say: (text: string) => chat.send(messageTo(conversation, text)),
    status: async () => (await hq.request<AutonomyStatus>("GET", `${agent}/autonomy`)).body,
  };
}

test("a goal waits at the limit, and goes on when it is raised and when the day is over", async () => {
  const { hq, conversation, say, setLimit, status } = await startLimited(0.04);
  const goal = async () => (await hq.client.getGoal(conversation.id))?.goal;
  const reason = { code: "daily_limit", wakeAt: (await status()).resetsAt };
  say("/goal Tidy up");
  await expect.poll(goal).toMatchObject({ status: "waiting", reason, iteration: 1 });
  expect(await status()).toMatchObject({ limitReached: true, usage: { turns: 1 } });
  expect(await hq.needsYou()).toMatchObject([{ kind: "limit", conversationId: conversation.id }]);

  await setLimit(0.08);
  await expect.poll(goal).toMatchObject({ status: "waiting", iteration: 2 });
  hq.setTrial({ speed: 200, clockAheadMs: Date.parse(reason.wakeAt) - Date.now() });
  await expect.poll(goal).toMatchObject({ status: "completed" });
  expect(await status()).toMatchObject({ dailyLimitUsd: 0.08, usage: { usdEstimate: 0.04 } });
  expect(await hq.needsYou()).toEqual([]);
});

test("a limit of 0 skips a routine and holds a thread's message back", async () => {
  const { hq, agent, say, setLimit, status } = await startLimited(0);
  expect((await setLimit(-1)).status).toBe(400);
  say("/thread");
  await expect.poll(hq.needsYou).toMatchObject([{ kind: "limit" }]);
  const { body: routine } = await hq.request<RoutineRecord>("POST", `${agent}/routines`, {
    title: "Brief",
    instructions: "Sum up.",
    schedule: { kind: "interval", everyMinutes: 60 },
    destination: "main_chat",
    notify: "always",
  });
  const run = await hq.request("POST", `/routines/${routine.id}/run`);
  expect(run.body).toMatchObject({ status: "skipped", skipReason: "budget" });
  expect((await status()).usage.turns).toBe(0);

  await setLimit(5);
  await expect.poll(hq.needsYou).toMatchObject([{ kind: "thread" }]);
  expect((await status()).usage.turns).toBe(3);
});
