import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { elapse, pendingWaits, resetClock, runChores } from "../testing/manual-clock.ts";
import { patience } from "../testing/patience.ts";
import { type Frame, type ScriptedHq, startScriptedHq } from "../testing/scripted-hq.ts";
import {
  type ConversationChatTransport,
  createConversationChatTransport,
  type UndeliveredByConversation,
} from "./chat-transport.ts";

vi.mock("../../lib/timers.ts", () => import("../testing/manual-clock.ts"));

const uuid = (digit: number) => `00000000-0000-4000-8000-${String(digit).repeat(12)}`;
const chat = { id: uuid(1), agentId: "ada", activeTurnId: "turn" };
const other = { id: uuid(2), agentId: "ada", activeTurnId: null };

const runKeys = (seq: number, run = "turn") => ({
  id: run,
  conversationId: chat.id,
  runId: run,
  segmentTurnId: run,
  seq,
});
const word = (seq: number): Frame => ({
  type: "event",
  ...runKeys(seq),
  event: { type: "text_delta", delta: `${seq}` },
});
const accepted = (seq: number): Frame => ({
  type: "accepted",
  ...runKeys(seq),
  userMessageId: uuid(3),
  assistantMessageId: uuid(4),
  revision: 2,
});
const done = (seq: number): Frame => ({ type: "done", ...runKeys(seq), outcome: "completed" });
const refusal = (id: string, conversationId?: string): Frame => ({
  type: "command_rejected",
  id,
  code: "conversation_busy",
  error: "Ada is busy.",
  retryable: true,
  ...(conversationId ? { conversationId } : {}),
});
const followUp = { commandId: uuid(5), inputId: uuid(6), text: "and then?", behavior: "followUp" };
const enqueue = (transport: ConversationChatTransport) =>
  transport.enqueueInput(chat, { ...followUp, behavior: "followUp" });

let hq: ScriptedHq;
let transport: ConversationChatTransport;
/** Everything the listeners were told, in order. */
let heard: unknown[];

const newTransport = (endpoint = hq.endpoint, carried: UndeliveredByConversation = new Map()) =>
  createConversationChatTransport(endpoint, carried, {
    onFrame: (frame) => heard.push(frame.seq),
    onBrowserSession: (frame) => heard.push(frame.type),
    onSubagentProgress: (frame) => heard.push(frame.type),
    onCommandError: (id, error) => heard.push([id, error.commandId, error.message]),
    onConnectionError: (id, { kind, message, code, retryable, retryAfterMs, closeCode }) =>
      heard.push({ id, kind, message, code, retryable, retryAfterMs, closeCode }),
  });

async function open(sinceSeq: number, conversation: typeof chat | typeof other = chat) {
  const opened = transport.open(conversation, sinceSeq);
  const socket = await hq.socket();
  const subscription = await socket.subscribe();
  await opened;
  return { socket, subscription };
}

const heardNext = (...expected: unknown[]) =>
  vi.waitFor(() => expect(heard).toEqual(expected), patience);

const protocolIssue = (reason: string, closeCode?: number) => ({
  id: chat.id,
  kind: "update_required",
  message: `Update Zelk: gateway chat protocol error (${reason})`,
  code: reason,
  retryable: false,
  retryAfterMs: undefined,
  closeCode,
});

beforeEach(async () => {
  hq = await startScriptedHq();
  heard = [];
  transport = newTransport();
});

afterEach(() => {
  transport.closeAll();
  hq.close();
  resetClock();
});

describe("opening a conversation", () => {
  it("says hello, subscribes and delivers frames in order", async () => {
    const opened = transport.open(chat, 4);
    const socket = await hq.socket();
    expect(socket.request.url).toBe("/ws/chat?token=chat%20token");
    expect(socket.request.headers["x-orvanta-capabilities"]).toBe("cancel-step-v1");
    expect(await socket.next()).toEqual({
      type: "hello",
      contractVersion: 1,
      capabilities: ["cancel-step-v1"],
    });
    socket.send({ type: "hello_ack", contractVersion: 1 });
    const subscription = await socket.next();
    expect(JSON.stringify(subscription)).toBe(
      `{"type":"subscribe_conversation","id":"${subscription.id}","agentId":"ada","conversationId":"${chat.id}","sinceSeq":4}`,
    );
    const subscribed = { type: "conversation_subscribed", conversationId: chat.id, throughSeq: 4 };
    socket.send({ ...subscribed, id: uuid(9) }, { ...subscribed, id: subscription.id }, word(5));
    await opened;
    await heardNext(5);
  });

  it("replays what is at hand and subscribes anew for what isn't", async () => {
    const { socket } = await open(0);
    socket.send(...Array.from({ length: 300 }, (_, index) => word(index + 1)));
    await vi.waitFor(() => expect(heard).toHaveLength(300), patience);

    heard = [];
    const replayed = transport.open(chat, 44);
    expect(heard).toEqual(Array.from({ length: 256 }, (_, index) => index + 45));
    await replayed;
    heard = [];
    await transport.open(chat, 301);
    expect(heard).toEqual([]);

    const { subscription } = await open(43);
    expect(subscription.sinceSeq).toBe(43);
    await socket.closed;
  });

  it("supersedes an opening that still waits", async () => {
    const first = transport.open(chat, 1);
    const failure = expect(first).rejects.toThrow("Conversation subscription superseded");
    const abandoned = await hq.socket();
    const { subscription } = await open(2);
    await failure;
    await abandoned.closed;
    expect(subscription.sinceSeq).toBe(2);
    expect([heard, pendingWaits()]).toEqual([[], []]);
  });

  it("fails with the HQ's refusal and reports no issue", async () => {
    const opened = transport.open(chat, 9);
    const waiting = enqueue(transport);
    const failures = Promise.all([
      expect(opened).rejects.toThrow("Ada is busy."),
      expect(waiting).rejects.toThrow("Ada is busy."),
    ]);
    const socket = await hq.socket();
    await socket.next();
    socket.send({ type: "hello_ack", contractVersion: 1 });
    const { id } = await socket.next();
    socket.send(refusal(String(id), chat.id));
    await failures;
    expect(heard).toEqual([]);
    expect(() => enqueue(transport)).toThrow("Not connected to this conversation.");
  });
});

describe("the ordered stream", () => {
  it("drops what follows a gap and asks again from the last good frame", async () => {
    const { socket } = await open(4);
    socket.send(word(5), word(6), word(8));
    await socket.closed;
    await elapse(1000);
    const again = await hq.socket();
    expect((await again.subscribe()).sinceSeq).toBe(6);
    again.send(word(6), word(7), word(8));
    await heardNext(5, 6, 7, 8);
  });

  it("delivers an acknowledging frame before the command settles, and a repeated one never", async () => {
    const { socket } = await open(0);
    const sent = transport
      .send(chat, { turnId: "turn", text: "hi", images: [] })
      .then((frame) => heard.push(frame.type));
    expect(JSON.stringify(await socket.next())).toBe(
      `{"type":"message","id":"turn","agentId":"ada","channelId":"kelmora","conversationId":"${chat.id}","text":"hi","resumable":true}`,
    );
    socket.send(accepted(1));
    await sent;
    expect(heard).toEqual([1, "accepted"]);

    const repeated = transport.send(chat, { turnId: "turn", text: "hi" });
    await socket.next();
    socket.send(accepted(1));
    await expect(repeated).resolves.toMatchObject({ seq: 1 });
    expect(heard).toHaveLength(2);
  });

  it("passes on this conversation's browser and sub-agent news only", async () => {
    const { socket } = await open(0);
    const session = { type: "browser_session", id: uuid(7), agentId: "ada", state: "open" };
    const event = {
      type: "subagent_progress",
      subagentId: "s",
      status: "running",
      toolCallCount: 1,
      elapsedMs: 5,
    };
    const progress = { type: "subagent_progress", id: "p", runId: "r", event };
    socket.send(
      { ...session, conversationId: other.id },
      { ...session, conversationId: chat.id },
      { ...progress, conversationId: other.id },
      { ...progress, conversationId: chat.id },
      { type: "voice_state", id: "v" },
      word(1),
    );
    await heardNext("browser_session", "subagent_progress", 1);
  });
});

describe("a dropped socket", () => {
  it("is replaced after 1, 2 and 4 s, then the conversation is given up", async () => {
    const failure = expect(transport.open(chat, 0)).rejects.toThrow("Connection to this conv");
    for (const delay of [1000, 2000, 4000]) {
      (await hq.socket()).close(1011);
      await elapse(delay);
    }
    (await hq.socket()).close(1011);
    await failure;
    expect(heard).toEqual([
      {
        id: chat.id,
        kind: "server",
        message: "Connection to this conversation lost. Reconnecting…",
        code: undefined,
        retryable: true,
        retryAfterMs: undefined,
        closeCode: 1011,
      },
    ]);
  });

  it("is told of when the HQ no longer has what was missed, and what waits goes out afterwards", async () => {
    const { socket } = await open(0);
    const queued = enqueue(transport);
    await socket.next();
    socket.close();
    await elapse(1000);
    const again = await hq.socket();
    await again.next();
    again.send({ type: "hello_ack", contractVersion: 1 });
    const { id } = await again.next();
    again.send(refusal(String(id), chat.id));
    await heardNext(expect.objectContaining({ id: chat.id, retryable: true, retryAfterMs: 0 }));

    const { socket: next } = await open(7);
    expect(await next.next()).toMatchObject({ type: "enqueue_input" });
    transport.closeAll();
    await expect(queued).rejects.toThrow();
  });

  it("is replaced without end while every new one subscribes", async () => {
    let { socket } = await open(0);
    for (const seq of [1, 2, 3, 4, 5]) {
      socket.close();
      await elapse(1000);
      socket = await hq.socket();
      await socket.subscribe();
      socket.send(word(seq));
      await vi.waitFor(() => expect(heard).toContain(seq), patience);
    }
    expect(heard).toEqual([1, 2, 3, 4, 5]);
  });

  it("gets stops, then answers, then commands again after the next subscription", async () => {
    const { socket } = await open(0);
    const queued = enqueue(transport);
    transport.cancel(chat.id, "turn");
    transport.answer(chat.id, "turn", "q1", "written before the drop");
    expect([await socket.next(), await socket.next(), await socket.next()]).toMatchObject([
      { type: "enqueue_input" },
      { type: "cancel" },
      { type: "answer" },
    ]);
    socket.close(1000);
    await vi.waitFor(() => expect(pendingWaits()).toEqual([1000]), patience);
    transport.answer(chat.id, "turn", "q2", "yes");
    transport.cancelStep(chat.id, "turn");
    await elapse(1000);

    const second = await hq.socket();
    await second.subscribe();
    expect([await second.next(), await second.next(), await second.next()]).toEqual([
      { type: "cancel", id: "turn" },
      { type: "answer", id: "turn", questionId: "q2", answer: "yes" },
      expect.objectContaining({ type: "enqueue_input", id: followUp.commandId }),
    ]);
    const at = "2026-03-04T05:06:07Z";
    const input = {
      inputId: followUp.inputId,
      kind: "follow_up",
      text: followUp.text,
      state: "queued",
      revision: 1,
      enqueueOrder: 1,
      createdAt: at,
      updatedAt: at,
    };
    const keys = { id: followUp.commandId, conversationId: chat.id, queueRevision: 1, input };
    second.send({ type: "input_accepted", ...keys, seq: 1 });
    await queued;
    // The first answer is not written twice; the run didn't go on, so it is told as lost.
    await elapse(2000);
    const lost = [chat.id, "turn", "The connection was lost before your answer arrived."];
    await heardNext(1, lost);

    second.close(1000);
    await elapse(1000);
    const third = await hq.socket();
    await third.subscribe();
    // The second one had arrived: what the run did since then follows the subscription.
    third.send(word(2));
    await heardNext(1, lost, 2);
    await elapse(2000);
    third.send(done(3));
    await heardNext(1, lost, 2, 3);

    third.close(1000);
    await elapse(1000);
    const fourth = await hq.socket();
    await fourth.subscribe();
    fourth.send(word(4));
    await heardNext(1, lost, 2, 3, 4);
    transport.cancelStep(chat.id, "turn");
    expect(await fourth.next()).toEqual({ type: "cancel_step", id: "turn" });
  });
});

describe("giving a conversation up", () => {
  it.each([
    [4401, "", { kind: "repair_required", retryable: false }],
    [4429, `{"retryAfterMs":2500}`, { kind: "rate_limited", retryAfterMs: 2500 }],
    [1002, "unsupported_contract", protocolIssue("unsupported_contract", 1002)],
  ])("follows close code %i without another try", async (closeCode, reason, issue) => {
    const { socket } = await open(0);
    const waiting = expect(enqueue(transport)).rejects.toThrow();
    socket.close(closeCode, reason);
    await waiting;
    expect(heard).toEqual([expect.objectContaining({ id: chat.id, closeCode, ...issue })]);
    expect(pendingWaits()).toEqual([]);
  });

  it.each<[string, Frame]>([
    ["a second hello_ack", { type: "hello_ack", contractVersion: 1 }],
    ["another conversation's frame", { ...word(1), conversationId: other.id }],
    ["a frame with a key too many", { ...word(1), extra: true }],
    ["a refusal of a queue command that names no conversation", refusal(followUp.commandId)],
    ["another conversation's refusal of this one's command", refusal(followUp.commandId, other.id)],
  ])("follows %s", async (_case, frame) => {
    const { socket } = await open(0);
    const waiting = expect(enqueue(transport)).rejects.toThrow("invalid_frame");
    await socket.next();
    socket.send(frame);
    await waiting;
    expect(heard).toEqual([protocolIssue("invalid_frame")]);
  });

  it("follows a subscription from another place, and frames before hello_ack", async () => {
    const first = expect(transport.open(chat, 3)).rejects.toThrow("invalid_frame");
    const socket = await hq.socket();
    await socket.next();
    socket.send({ type: "hello_ack", contractVersion: 1 });
    const { id } = await socket.next();
    socket.send({ type: "conversation_subscribed", id, conversationId: chat.id, throughSeq: 7 });
    await first;

    const second = expect(transport.open(chat, 3)).rejects.toThrow("invalid_frame");
    (await hq.socket()).sendText("not JSON");
    await second;
    const third = expect(transport.open(chat, 3)).rejects.toThrow("invalid_frame");
    (await hq.socket()).send(word(4));
    await third;
    expect(heard).toHaveLength(3);
  });

  it("keeps the chat token out of the reason when the address can't be opened", async () => {
    transport = newTransport({ ...hq.endpoint, chatBaseUrl: "ws://[broken", chatToken: "secret" });
    await expect(transport.open(chat, 0)).rejects.toThrow("Invalid URL: <chat address>");
    expect(heard).toEqual([protocolIssue("Invalid URL: <chat address>")]);
  });
});

describe("commands", () => {
  it("joins the same command and refuses another under its id", async () => {
    const { socket } = await open(0);
    const first = transport.send(chat, { turnId: "turn", text: "hi" });
    const second = transport.send(chat, { turnId: "turn", text: "hi" });
    expect(await socket.next()).toEqual(await socket.next());
    expect(() => transport.send(chat, { turnId: "turn", text: "ho" })).toThrow(
      `Chat command "turn" is already pending`,
    );
    expect(() => transport.send(chat, { turnId: " ", text: "hi" })).toThrow("Invalid chat command");
    socket.send(accepted(1));
    expect(await first).toBe(await second);
  });

  it("reports refused stops and answers, and fails refused commands", async () => {
    const { socket } = await open(0);
    transport.cancel(chat.id, "turn");
    const queued = expect(enqueue(transport)).rejects.toMatchObject({
      message: "Ada is busy.",
      apiError: { code: "conversation_busy", error: "Ada is busy.", retryable: true },
    });
    await socket.next();
    socket.send(
      refusal("unknown"),
      refusal("turn"),
      refusal("turn", chat.id),
      refusal(followUp.commandId, chat.id),
    );
    await queued;
    const issue = [chat.id, "turn", "Ada is busy."];
    expect(heard).toEqual([issue, issue]);
  });

  it("are carried to the next transport when they stop or answer the running turn", async () => {
    await open(0);
    await open(0, other);
    transport.cancel(chat.id, "turn");
    transport.cancel(other.id, "an earlier turn");
    const waiting = expect(enqueue(transport)).rejects.toThrow("Chat transport closed");
    const undelivered = transport.closeAll();
    await waiting;
    expect([...undelivered.keys()]).toEqual([chat.id, other.id]);
    expect(() => transport.open(chat, 0)).toThrow("Chat transport closed");
    expect(() => transport.answer(chat.id, "turn", "q", "a")).toThrow(
      `No active conversation "${chat.id}" for run "turn"`,
    );

    transport = newTransport(hq.endpoint, undelivered);
    const { socket } = await open(0);
    expect(await socket.next()).toEqual({ type: "cancel", id: "turn" });
    const { socket: second } = await open(0, other);
    transport.cancelStep(other.id, "probe");
    expect(await second.next()).toEqual({ type: "cancel_step", id: "probe" });

    socket.close(4429);
    await vi.waitFor(() => expect(heard).toHaveLength(1), patience);
    transport.closeConversation(chat.id);
    const { socket: third } = await open(0);
    transport.cancelStep(chat.id, "probe");
    expect(await third.next()).toEqual({ type: "cancel_step", id: "probe" });
  });
});

it("keeps a quiet socket that answers pings, and replaces one that has died without a word", async () => {
  const opened = transport.open(chat, 0);
  const first = await hq.socket();
  await first.subscribe();
  await opened;
  for (const seq of [1, 2, 3]) {
    runChores();
    await first.pinged();
    // The word stands behind the pong, so both have arrived when it is heard.
    first.send(word(seq));
    await vi.waitFor(() => expect(heard).toContain(seq), patience);
  }

  first.fallSilent();
  void transport.send(chat, { turnId: uuid(7), text: "Still there?" }).catch(() => {});
  for (let pings = 0; pings < 3; pings += 1) runChores();
  await elapse(5000, 1000);
  const second = await hq.socket();
  expect(await second.subscribe()).toMatchObject({ sinceSeq: 3 });
  expect(await second.next()).toMatchObject({ type: "message", text: "Still there?" });
});

it("writes once what a slow HQ hasn't acknowledged yet", async () => {
  const { socket } = await open(0);
  const sent = transport.send(chat, { turnId: "next turn", text: "Hello?" });
  transport.cancel(chat.id, "turn");
  expect([await socket.next(), await socket.next()]).toMatchObject([
    { id: "next turn" },
    { id: "turn" },
  ]);
  runChores();
  transport.cancelStep(chat.id, "probe");
  expect(await socket.next()).toEqual({ type: "cancel_step", id: "probe" });
  socket.send({ ...accepted(1), ...runKeys(1, "next turn") });
  await sent;
});

it("asks an HQ that turned a chat away not before it may", async () => {
  const { socket } = await open(0);
  socket.close(4429, '{"retryAfterMs":60000}');
  await vi.waitFor(() => expect(heard).toHaveLength(1), patience);
  const why = { kind: "rate_limited", retryAfterMs: expect.any(Number) };
  await expect(transport.open(chat, 0)).rejects.toMatchObject(why);
  // A limit counts for all.
  await expect(transport.open(other, 0)).rejects.toMatchObject(why);
  transport.closeAll();
  transport = newTransport();
  await open(0);
});

it("doesn't send a message again that was too large for the last socket", async () => {
  const { socket } = await open(0);
  const sent = transport.send(chat, { turnId: "turn", text: "Look at these" });
  await socket.next();
  socket.close(1009);
  await expect(sent).rejects.toThrow("too large");
  await elapse(1000);
  const second = await hq.socket();
  await second.subscribe();
  transport.cancel(chat.id, "turn");
  expect(await second.next()).toEqual({ type: "cancel", id: "turn" });
});
