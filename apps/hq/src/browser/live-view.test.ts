import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { connectChat } from "../testing/chat-client.ts";
import { BEARERS, messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq();
});
afterAll(() => hq.remove());

test("pictures come one by one, input reaches the browser, and a second viewer replaces the first", async () => {
  const conversation = await hq.newConversation();
  const { id: conversationId, agentId } = conversation;
  const chat = await hq.follow(conversation);
  const view = await connectChat(hq.chatAddress(BEARERS.chat));
  await view.hello();
  const start = (id: string) =>
    view.send({ type: "browser_view_start", id, agentId, conversationId });

  const early = randomUUID();
  start(early);
  expect(await view.frame("browser_view_error")).toMatchObject({ id: early, code: "no_session" });

  chat.send(messageTo(conversation, "/browser"));
  await chat.frame("done");
  expect(await chat.frame("browser_session")).toMatchObject({ state: "open" });
  const id = randomUUID();
  start(id);
  expect(await view.frame("browser_view_started")).toMatchObject({ id, control: "user" });
  const first = await view.frame("browser_view_frame");
  expect(Buffer.from(first.data, "base64").subarray(0, 3).toString("hex")).toBe("ffd8ff");
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(view.frames.filter(({ type }) => type === "browser_view_frame")).toHaveLength(1);

  const input = { kind: "pointer", x: 40, y: 60, phase: "down", button: "left" } as const;
  view.send({ type: "browser_view_input", id, input });
  view.send({ type: "browser_view_ack", id, seq: first.seq });
  const second = await view.frame("browser_view_frame", ({ seq }) => seq === first.seq + 1);
  expect(second.data).not.toBe(first.data);

  const next = randomUUID();
  start(next);
  expect(await view.frame("browser_view_stopped")).toMatchObject({ id, reason: "replaced" });
  chat.send(messageTo(conversation, "/browser-close"));
  expect(await view.frame("browser_view_stopped", (one) => one.id === next)).toMatchObject({
    reason: "session_closed",
  });
  await chat.frame("browser_session", ({ state }) => state === "closed");
});
