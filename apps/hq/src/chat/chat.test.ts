import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { get } from "node:http";
import { DatabaseSync } from "node:sqlite";
import type { HqConversationSummary } from "@orvanta/desktop/shared/conversations.ts";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { connectChat } from "../testing/chat-client.ts";
import { BEARERS, messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";
import { replyText } from "./reply-events.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq();
});
afterAll(() => hq.remove());

const enqueue = (
  { id: conversationId, agentId }: HqConversationSummary,
  text: string,
  behavior: "steer" | "auto" | "followUp",
  expectedActiveTurnId?: string,
) => ({
  type: "enqueue_input" as const,
  id: randomUUID(),
  inputId: randomUUID(),
  agentId,
  channelId: "kelmora",
  conversationId,
  text,
  behavior,
  ...(expectedActiveTurnId ? { expectedActiveTurnId } : {}),
});

/** A conversation whose reply is under way. */
async function running(text = "/wait 1000") {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  const message = messageTo(conversation, text);
  chat.send(message);
  await chat.frame("event");
  return { conversation, chat, runId: message.id };
}

test("a late follower gets exactly the frames after its number, and then the live ones", async () => {
  const conversation = await hq.newConversation();
  const first = await hq.follow(conversation);
  first.send(messageTo(conversation, "/markdown"));
  await first.frame("event", ({ seq }) => seq === 40);

  const second = await connectChat(hq.chatAddress(BEARERS.chat));
  await second.hello();
  expect((await second.subscribe(conversation, 12)).throughSeq).toBe(12);
  await Promise.all([first.frame("done"), second.frame("done")]);

  expect(first.stream().map(({ seq }) => seq)).toEqual(first.stream().map((_, at) => at + 1));
  expect(second.stream()).toEqual(first.stream().slice(12));
});

test("a chat can be followed from its last reply on, and acknowledges older commands all the same", async () => {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  const messages = ["One", "Two", "Three"].map((text) => messageTo(conversation, text));
  for (const message of messages) {
    chat.send(message);
    await chat.frame("done", ({ runId }) => runId === message.id);
  }
  const [first, second] = chat.stream().filter(({ type }) => type === "done");

  const late = await hq.follow(conversation, second?.seq);
  await late.frame("done");
  expect(late.stream()).toHaveLength(chat.stream().length - (second?.seq ?? 0));
  const id = randomUUID();
  const { id: conversationId, agentId } = conversation;
  const sinceSeq = (first?.seq ?? 0) - 1;
  late.send({ type: "subscribe_conversation", id, agentId, conversationId, sinceSeq });
  const refusal = await late.frame("command_rejected", (frame) => frame.id === id);
  expect(refusal).toMatchObject({ conversationId, retryable: true });

  late.send(messages[0] ?? messageTo(conversation, ""));
  const { seq } = await late.frame("accepted", ({ runId }) => runId === messages[0]?.id);
  expect(seq).toBe(1);
});

test("a bootstrap in the middle of a reply holds exactly the words up to its number", async () => {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  const message = messageTo(conversation, "/stream 20000 10");
  chat.send(message);
  await chat.frame("event", ({ seq }) => seq === 300);
  const {
    messages,
    throughSeq,
    conversation: summary,
  } = await hq.client.getConversationBootstrap(conversation.id);
  await chat.frame("event", ({ seq }) => seq > throughSeq);
  chat.send({ type: "cancel", id: message.id });

  const reply = messages.at(-1);
  const soFar = chat
    .stream()
    .flatMap((frame) => (frame.type === "event" && frame.seq <= throughSeq ? [frame.event] : []));
  expect(reply?.status).toBe("streaming");
  expect(reply?.content.type === "assistant" && replyText(reply.content.events)).toBe(
    replyText(soFar),
  );
  expect(summary).toMatchObject({ status: "running", lastSeq: throughSeq });
});

test("a command that comes twice runs once and is acknowledged with its first number", async () => {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  const message = messageTo(conversation, "Hello");
  chat.send(message);
  await chat.frame("done");
  chat.send(message);
  chat.send({ ...message, text: "Something else" });
  const refused = await chat.frame("command_rejected");

  const accepted = chat.frames.filter(({ type }) => type === "accepted");
  expect(accepted).toHaveLength(2);
  expect(accepted[1]).toMatchObject({ seq: 1, id: message.id });
  expect(refused).toMatchObject({ id: message.id, conversationId: conversation.id });
  expect((await hq.client.getConversationBootstrap(conversation.id)).messages).toHaveLength(2);
});

describe("refusals carry the conversation and what the page acts on", () => {
  test.each([
    ["Another message", { code: "conversation_busy" }],
    ["/goal", { details: { goalCommand: true } }],
  ])("%s during a reply", async (text, expected) => {
    const { conversation, chat } = await running();
    const message = messageTo(conversation, text);
    chat.send(message);
    expect(await chat.frame("command_rejected")).toMatchObject({
      id: message.id,
      conversationId: conversation.id,
      ...expected,
    });
    chat.close();
  });

  test("a message with more pictures than allowed", async () => {
    const conversation = await hq.newConversation();
    const chat = await hq.follow(conversation);
    const images = Array.from(
      { length: 11 },
      () => ({ mediaType: "image/png", data: "AA==" }) as const,
    );
    chat.send(messageTo(conversation, "Look", { images }));
    expect((await chat.frame("command_rejected")).code).toBe("validation_failed");
  });

  test("a retry of a run whose tools had effects", async () => {
    const conversation = await hq.newConversation();
    const chat = await hq.follow(conversation);
    const failed = messageTo(conversation, "/unsafe-retry");
    chat.send(failed);
    await chat.frame("error");
    chat.send(messageTo(conversation, "/unsafe-retry", { retryOf: failed.id }));
    expect(await chat.frame("command_rejected")).toMatchObject({
      code: "validation_failed",
      details: { reason: "unsafe_retry" },
    });
  });

  test("an automatic delivery that the HQ can't choose, without its key none at all", async () => {
    const { conversation, chat, runId } = await running();
    const code = "delivery_choice_required";
    const shorter = enqueue(conversation, "Shorter", "auto", runId);
    chat.send(shorter);
    const refusal = await chat.frame("command_rejected", ({ id }) => id === shorter.id);
    expect([refusal.code, refusal.details]).toEqual([code, undefined]);

    await hq.request("PUT", "/credentials/provider/openrouter/default", { value: "a" });
    const maybe = enqueue(conversation, "Maybe shorter", "auto", runId);
    chat.send(maybe);
    expect(await chat.frame("command_rejected", ({ id }) => id === maybe.id)).toMatchObject({
      code,
      details: { suggested: "followUp" },
    });
  });

  test("a subscription to updates that the HQ doesn't have", async () => {
    const conversation = await hq.newConversation();
    const chat = await connectChat(hq.chatAddress(BEARERS.chat));
    await chat.hello();
    void chat.subscribe(conversation, 7);
    expect(await chat.frame("command_rejected")).toMatchObject({
      conversationId: conversation.id,
      retryable: true,
    });
  });
});

describe("stopping", () => {
  test("a stop cancels the reply, pauses the follow-ups, and resuming delivers them", async () => {
    const { conversation, chat, runId } = await running("/step 5000");
    await chat.frame("event", ({ event }) => event.type === "tool_use_start");
    chat.send(enqueue(conversation, "And then this", "followUp"));
    chat.send(enqueue(conversation, "Stop that", "steer", runId));
    await chat.frame("input_accepted", ({ input }) => input.kind === "steer");
    chat.send({ type: "cancel", id: runId });

    expect((await chat.frame("done")).outcome).toBe("cancelled");
    const failed = await chat.frame("input_failed");
    const paused = await chat.frame("queue_paused");
    expect(paused).toMatchObject({ queuePaused: true, pendingFollowUpCount: 1 });
    const { conversation: stopped, messages } = await hq.client.getConversationBootstrap(
      conversation.id,
    );
    expect(stopped).toMatchObject({ status: "idle", activeTurnId: null, pendingCount: 1 });
    expect(messages.at(-1)).toMatchObject({
      id: failed.input.userMessageId,
      deliveryStatus: "not_delivered",
      content: { text: "Stop that" },
    });

    chat.send({
      type: "resume_follow_ups",
      id: randomUUID(),
      conversationId: conversation.id,
      expectedQueueRevision: paused.queueRevision,
    });
    const delivered = await chat.frame("input_delivered");
    expect(delivered.input).toMatchObject({ text: "And then this", state: "delivered" });
    await chat.frame("done", (done) => done.runId === delivered.runId);
  });

  test("a stop that overtakes its message still stops it", async () => {
    const conversation = await hq.newConversation();
    const chat = await hq.follow(conversation);
    const message = messageTo(conversation, "/wait 1000");
    chat.send({ type: "cancel", id: message.id });
    chat.send(message);
    expect((await chat.frame("done")).outcome).toBe("cancelled");
  });

  test("stopping a step ends only the tool call", async () => {
    const { chat, runId } = await running("/step 5000");
    await chat.frame("event", ({ event }) => event.type === "tool_use_start");
    chat.send({ type: "cancel_step", id: runId });
    const result = await chat.frame("event", ({ event }) => event.type === "tool_result");
    expect(result.event.isError).toBe(true);
    expect((await chat.frame("done")).outcome).toBe("completed");
  });
});

describe("follow-ups and steers", () => {
  test("the next run follows at once, and the summary names it before anyone hears of it", async () => {
    const { conversation, chat, runId } = await running("/step 50");
    chat.send(enqueue(conversation, "First", "followUp"));
    await chat.frame("done");
    const summary = await hq.client.getConversation(conversation.id);
    const next = await chat.frame("accepted", (accepted) => accepted.runId !== runId);
    expect(summary).toMatchObject({ status: "running", activeTurnId: next.runId });
    expect(await chat.frame("input_delivered")).toMatchObject({
      runId: next.runId,
      userMessageId: next.userMessageId,
      assistantMessageId: next.assistantMessageId,
    });
  });

  test("a steer starts a new segment of the same run", async () => {
    const { conversation, chat, runId } = await running();
    chat.send(enqueue(conversation, "Shorter please", "steer", runId));
    const delivered = await chat.frame("input_delivered");
    chat.send({ type: "cancel", id: runId });
    await chat.frame("done");
    expect(delivered.runId).toBe(runId);
    expect(delivered.segmentTurnId).not.toBe(runId);

    const { messages } = await hq.client.getConversationBootstrap(conversation.id);
    expect(messages.map(({ role, status, deliveryKind }) => [role, status, deliveryKind])).toEqual([
      ["user", "completed", "normal"],
      ["assistant", "completed", undefined],
      ["user", "completed", "steer"],
      ["assistant", "cancelled", undefined],
    ]);
    expect(messages[3]).toMatchObject({ id: delivered.assistantMessageId, segmentIndex: 1 });
  });

  test("edits name the revision they saw; removing the last one ends a pause", async () => {
    const { conversation, chat, runId } = await running();
    const command = enqueue(conversation, "Frist", "followUp");
    chat.send(command);
    await chat.frame("input_accepted");
    const change = { conversationId: conversation.id, inputId: command.inputId };
    const edit = { type: "edit_follow_up", ...change, text: "First" } as const;
    chat.send({ ...edit, id: randomUUID(), expectedRevision: 1 });
    expect((await chat.frame("input_updated")).input).toMatchObject({ text: "First", revision: 2 });
    chat.send({ ...edit, id: randomUUID(), expectedRevision: 1 });
    expect((await chat.frame("command_rejected")).code).toBe("revision_conflict");

    chat.send({ type: "cancel", id: runId });
    await chat.frame("queue_paused");
    chat.send({ type: "remove_follow_up", id: randomUUID(), ...change, expectedRevision: 2 });
    await chat.frame("input_removed");
    expect(await chat.frame("queue_resumed")).toMatchObject({ pendingFollowUpCount: 0 });
  });
});

test("a full disk refuses a message, and ends a reply once it has space for that", async () => {
  const { conversation, chat } = await running("/scenarios");
  vi.spyOn(console, "error").mockReturnValue();
  const full = Object.assign(new Error("database or disk is full"), { errcode: 13 });
  const refuse = vi.spyOn(DatabaseSync.prototype, "exec").mockImplementation(() => {
    throw full;
  });
  chat.send(messageTo(await hq.client.getConversation(conversation.id), "Hello"));
  const sentence = "The disk is full. Free some space, then try again.";
  expect(await chat.frame("command_rejected")).toMatchObject({ error: sentence });
  refuse.mockRestore();
  expect(await chat.frame("error")).toMatchObject({ error: sentence, retryable: true });
  expect(await hq.client.getConversation(conversation.id)).toMatchObject({ status: "idle" });
});

test("a running reply waits for the answer to its question", async () => {
  const { chat, runId } = await running("/ask");
  const answer = async (text: string, skip?: unknown) => {
    const { event } = await chat.frame(
      "event",
      (one) => one.event.type === "question" && one.event.id !== skip,
    );
    chat.send({ type: "answer", id: runId, questionId: String(event.id), answer: text });
    return event.id;
  };
  const branch = await answer("develop");
  await chat.frame("event", ({ event }) => event.type === "text_delta");
  const late = { type: "answer", id: runId, questionId: String(branch), answer: "main" } as const;
  chat.send(late);
  const error = "This question was already answered.";
  expect(await chat.frame("command_rejected")).toMatchObject({ id: runId, error });
  await answer("June", branch);
  await chat.frame("done");
  const said = chat.stream().flatMap((frame) => (frame.type === "event" ? [frame.event] : []));
  expect(replyText(said)).toMatch(/“develop”.*“June”/s);
});

test("a question card is answered once, from whichever device", async () => {
  const { conversation, chat } = await running("/question");
  await chat.frame("done");
  const now = await hq.client.getConversation(conversation.id);
  const call = chat
    .stream()
    .flatMap((frame) => (frame.type === "event" ? frame.event : []))
    .find(({ type }) => type === "tool_use_start");
  const questionAnswers = { toolCallId: String(call?.id), answers: [] };
  for (const text of ["A text", "A table"]) chat.send({ ...messageTo(now, text), questionAnswers });
  const error = "These questions were already answered.";
  expect(await chat.frame("command_rejected")).toMatchObject({ error });
  await chat.frame("accepted", ({ runId }) => runId !== now.activeTurnId);
});

test("a wrong chat token is told by the close code, after the upgrade", async () => {
  const chat = await connectChat(hq.chatAddress("wrong"));
  expect((await chat.closed).code).toBe(4401);
});

test("a stranger's broken frame ends its own connection, not the HQ", async () => {
  const headers = {
    connection: "upgrade",
    upgrade: "websocket",
    "sec-websocket-version": "13",
    "sec-websocket-key": Buffer.alloc(16).toString("base64"),
  };
  const [, socket] = await once(get(`${hq.baseUrl}/ws/chat?token=wrong`, { headers }), "upgrade");
  const uncaught = vi.fn();
  process.once("uncaughtExceptionMonitor", uncaught);
  await once(socket.resume().end(Buffer.from([0xff, 0xff])), "close");
  process.off("uncaughtExceptionMonitor", uncaught);
  expect(uncaught).not.toHaveBeenCalled();
});
