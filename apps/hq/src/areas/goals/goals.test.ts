import { randomUUID } from "node:crypto";
import { DatabaseSync } from "node:sqlite";
import type { GoalOperation, NeedsYouItem } from "@orvanta/desktop/shared/work.ts";
import { afterEach, expect, test, vi } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../../testing/test-hq.ts";

let hq: TestHq;
afterEach(() => hq.remove());

async function startGoal(text: string, speed: number) {
  hq = await startTestHq({ speed });
  const conversation = await hq.newConversation();
  const { id, agentId } = conversation;
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, text));
  await chat.frame("done");
  const summary = async () => (await hq.client.getConversation(id)).goal;
  const commandFor = async (operation: GoalOperation) => {
    const { goal } = (await hq.client.getGoal(id)) ?? {};
    const known = { goalId: goal?.id, expectedControlRevision: goal?.controlRevision };
    return { agentId, requestId: randomUUID(), ...known, operation };
  };
  const post = (body: unknown) => hq.request("POST", `/conversations/${id}/goal/commands`, body);
  return { conversation, chat, summary, commandFor, post };
}

test("a goal goes on after a restart until every check is met", async () => {
  const { conversation, summary } = await startGoal("/goal Tidy  the 3 dates", 5);
  expect(await summary()).toMatchObject({ status: "active", objective: "Tidy  the 3 dates" });
  const before = await hq.client.getGoal(conversation.id);
  hq.close();
  hq = await startTestHq({ speed: 200 }, hq.dataDir);

  await expect.poll(summary).toMatchObject({ status: "completed", checksVerified: 3 });
  const after = await hq.client.getGoal(conversation.id);
  expect(after?.cursor).toBeGreaterThan(before?.cursor ?? Infinity);
  expect((await hq.client.listGoals(conversation.agentId))?.items).toEqual([after?.goal]);
});

test("a goal goes on once a full disk has space again", async () => {
  const { summary } = await startGoal("/goal Tidy the dates", 5);
  const refuse = vi.spyOn(DatabaseSync.prototype, "exec").mockImplementation(() => {
    throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
  });
  await vi.waitFor(() => expect(refuse).toHaveBeenCalled());
  refuse.mockRestore();
  hq.setTrial({ speed: 200 });
  await expect.poll(summary).toMatchObject({ status: "completed" });
});

test("a goal goes on after a Follow Up of the user's was stopped", async () => {
  const { conversation, chat, summary } = await startGoal("/goal Tidy the dates", 50);
  const { id: conversationId, agentId } = conversation;
  const { runId } = await chat.frame("accepted", ({ origin }) => origin === "goal");
  chat.send({
    type: "enqueue_input",
    id: randomUUID(),
    inputId: randomUUID(),
    agentId,
    channelId: "kelmora",
    conversationId,
    text: "/wait 1000",
    behavior: "followUp",
  });
  await chat.frame("done", (frame) => frame.runId === runId);
  const { runId: followUp } = await chat.frame("input_delivered");
  chat.send({ type: "cancel", id: followUp });
  await expect.poll(summary).toMatchObject({ status: "completed" });
});

test("a blocked goal needs the user, and commands count once and only for the goal as known", async () => {
  const { conversation, chat, summary, commandFor, post } = await startGoal("/goal-blocked", 5);
  const needsYou = async () =>
    (await hq.request<{ items: NeedsYouItem[] }>("GET", "/needs-you")).body.items;
  expect(await needsYou()).toMatchObject([{ kind: "goal", conversationId: conversation.id }]);
  chat.send(messageTo(conversation, "/goal Another one"));
  expect((await chat.frame("command_rejected")).details).toEqual({ goalCommand: true });

  const stale = await commandFor({ type: "clear" });
  const edit = await commandFor({ type: "edit", objective: "Publish 2.5" });
  const edited = await post(edit);
  expect(await post(edit)).toEqual(edited);
  expect(await summary()).toMatchObject({ status: "paused", objective: "Publish 2.5" });
  expect(await needsYou()).toEqual([]);
  expect(await post(stale)).toMatchObject({
    status: 409,
    body: { details: { reason: "revision_conflict", ...edited.body } },
  });

  await post(await commandFor({ type: "resume" }));
  const archive = await hq.request("POST", `/conversations/${conversation.id}/archive`);
  expect(archive).toMatchObject({ status: 409, body: { details: { reason: "goal" } } });
  const { runId } = await chat.frame("accepted", ({ origin }) => origin === "goal");
  await post(await commandFor({ type: "clear" }));
  await chat.frame("done", (frame) => frame.runId === runId);
  expect(await summary()).toMatchObject({ status: "cancelled" });
});
