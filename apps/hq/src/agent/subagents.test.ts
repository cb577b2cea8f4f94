import { randomUUID } from "node:crypto";
import type { SubagentEntry } from "@orvanta/desktop/shared/conversations.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq({
    scenarios: {
      delegate: [
        {
          subagents: [
            {
              name: "Look around",
              type: "explorer",
              description: "Look at everything.",
              steps: [{ tool: { name: "ls", input: {}, result: "a", seconds: 100 } }],
              report: "Nothing special.",
            },
          ],
        },
      ],
    },
  });
});
afterAll(() => hq.remove());

async function delegate() {
  const conversation = await hq.newConversation();
  const parent = await hq.follow(conversation);
  const message = messageTo(conversation, "delegate");
  parent.send(message);
  const { event } = await parent.frame("subagent_progress");
  const list = async (): Promise<SubagentEntry[]> =>
    (
      await hq.request<{ subagents: SubagentEntry[] }>(
        "GET",
        `/conversations/${conversation.id}/subagents`,
      )
    ).body.subagents;
  return { conversation, parent, runId: message.id, id: event.subagentId, list };
}

test("a sub-agent works in its own conversation and reports to its parent", async () => {
  const { parent, id, list } = await delegate();
  expect(await list()).toMatchObject([{ id, status: "running", toolCallCount: 1 }]);
  const child = await hq.follow(await hq.client.getConversation(id));

  const requestId = randomUUID();
  await hq.request("POST", `/subagents/${id}/resume`, { message: "And the rest?", requestId });
  expect(await child.frame("accepted", (one) => "requestId" in one)).toMatchObject({ requestId });
  await parent.frame("done");
  const finished = await parent.frame("event", ({ event }) => event.type === "subagent_finished");
  expect(finished.event).toMatchObject({ subagentId: id, status: "done", toolCallCount: 1 });
  expect(await list()).toMatchObject([{ id, status: "done", report: "Nothing special." }]);
  expect(child.stream().filter(({ type }) => type === "done")).toHaveLength(2);

  for (const action of ["stop", "resume"]) {
    expect((await hq.request("POST", `/subagents/${id}/${action}`, { message: "Hm" })).status).toBe(
      409,
    );
  }
  const listed = await hq.client.listConversations();
  expect(listed.items.map((item) => item.id)).not.toContain(id);
});

test("it can be stopped alone, and it ends with its parent", async () => {
  const alone = await delegate();
  expect((await hq.request("POST", `/subagents/${alone.id}/stop`)).body).toEqual({ ok: true });
  expect((await alone.parent.frame("done")).outcome).toBe("completed");
  expect(await alone.list()).toMatchObject([{ status: "cancelled" }]);

  const both = await delegate();
  const child = await hq.follow(await hq.client.getConversation(both.id));
  both.parent.send({ type: "cancel", id: both.runId });
  expect((await child.frame("done")).outcome).toBe("cancelled");
  expect((await both.parent.frame("done")).outcome).toBe("cancelled");
});

test("one in the background outlives the reply, and its end starts a run of its own", async () => {
  const conversation = await hq.newConversation();
  const parent = await hq.follow(conversation);
  const message = messageTo(conversation, "/subagent-background");
  parent.send(message);
  const finished = await parent.frame("event", ({ event }) => event.type === "subagent_finished");
  const notified = await parent.frame("accepted", ({ origin }) => origin === "notification");
  expect(finished).toMatchObject({ runId: notified.runId, event: { status: "done" } });
  expect(notified.runId).not.toBe(message.id);
});
