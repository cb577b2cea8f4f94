/*
 * Drives sendMessage through a chat harness and checks what the user sees, which turn counts as
 * working and which sends reach the bridge. Most tests hold back the answer to the send, so that
 * closings, re-reads and stream frames can be slipped in before it settles. The order of those
 * steps is what each test is about, so moving an await changes the case. Turn ids follow from that
 * order too: the first send without a given id gets id-1, the next fresh one id-2.
 */
import { expect, it } from "vitest";
import type { AcceptedFrame } from "../../../shared/chat-frames.ts";
import { refOf } from "../conversation-keys.ts";
import { accepted, bootstrap, c1, done, event, storedRun, summary } from "../testing/fixtures.ts";
import { apiError, chatHarness, settle } from "./testing/harness.ts";

/** The texts of the user's bubbles and the replies, from top to bottom. */
function shown({ get }: ReturnType<typeof chatHarness>): string[] {
  const projection = get().projections[c1];
  return (projection?.timeline ?? []).map((entry) => {
    const id = entry.kind === "message" ? entry.messageId : entry.inputId;
    const content = projection?.messages.get(id)?.content;
    // An entry whose content is missing comes out as its bare id, so a timeline that points at
    // nothing fails the comparison instead of vanishing from it.
    if (content?.type !== "assistant") return content?.text ?? id;
    // A reply without any text yet trims down to "reply", which tells a started run from one that
    // has no bubble.
    return `reply ${content.events.map(({ text }) => text).join("")}`.trim();
  });
}

function sendingChat() {
  // One promise serves each chatSend of the chat, so a second send settles at once with the
  // outcome of the first.
  const answer = Promise.withResolvers<AcceptedFrame>();
  return { chat: chatHarness({ chatSend: () => answer.promise }), answer };
}

it("shows a message at once and streams its reply under it", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Hello" });
  // Nothing is awaited in between: sendMessage puts the bubble up before its first await, and this
  // would fail if that moved behind the call to the bridge.
  expect(shown(chat)).toEqual(["Hello"]);
  expect(chat.get().localTurnIds).toHaveProperty([c1]);

  // The frame on the stream and the answer to the send are the same; either may be first.
  await chat.get().applyFrame(accepted("id-1", 1));
  answer.resolve(accepted("id-1", 1));
  await sent;
  expect(shown(chat)).toEqual(["Hello", "reply"]);
  expect(chat.get().localTurnIds).toHaveProperty([c1]);
  expect(chat.get().conversations[0]?.status).toBe("running");

  void chat.get().applyFrame(event("id-1", 2, { type: "text_delta", text: "Hi " }));
  void chat.get().applyFrame(event("id-1", 3, { type: "text_delta", text: "there" }));
  // Text deltas are gathered and reach the timeline with the next draw, so the reply is still
  // empty here.
  expect(shown(chat)).toEqual(["Hello", "reply"]);
  await chat.draw();
  expect(shown(chat)).toEqual(["Hello", "reply Hi there"]);

  await chat.get().applyFrame(done("id-1", 4));
  expect(chat.get().localTurnIds).toEqual({});
  expect(chat.get().ordinarySendIntentsByConversation[c1]).toEqual({});
  // The accepted frame came twice, by the stream and as the answer, yet the message is counted
  // once.
  expect(chat.tracked.map(([name]) => name)).toEqual(["message_sent", "turn_finished"]);
});

it("counts a message as sent when the conversation was read again before its answer", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Hello" });

  chat.hq.conversations = [summary({ title: "Greetings", revision: 2 })];
  await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
  // One read is from the opening, the other from the news of a change. The second brings a history
  // without the message, and the bubble has to outlive it.
  expect(chat.callsOf("chatGetInitialState")).toHaveLength(2);
  expect(shown(chat)).toEqual(["Hello"]);

  answer.resolve(accepted("id-1", 1));
  await sent;
  expect(shown(chat)).toEqual(["Hello", "reply"]);
  expect(chat.callsOf("chatSend")).toHaveLength(1);
});

it.each(["before its answer", "before it is sent again"])(
  "shows a message once, with nothing working, when a re-read brought its ended run %s",
  async (when) => {
    const { chat, answer } = sendingChat();
    await chat.openChat();
    const readAgain = () => {
      chat.hq.bootstrap = bootstrap({ messages: storedRun("id-1", 1, "Hello"), throughSeq: 3 });
      return chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    };
    // Here the history already holds id-1, so sendMessage returns early and the answer plays no
    // part. In the other case the bubble is up first and the stored run has to take its place.
    if (when === "before it is sent again") await readAgain();
    const sent = chat.get().sendMessage(c1, { text: "Hello" }, "id-1");
    if (when === "before its answer") await readAgain();
    answer.resolve(accepted("id-1", 1));
    await sent;
    // The first "reply" is the prefix from shown, the rest is the stored text.
    expect(shown(chat)).toEqual(["Hello", "reply reply to Hello"]);
    expect(chat.get().localTurnIds).toEqual({});
  },
);

it("sends nothing again that has arrived, and doesn't fail while its reply runs", async () => {
  const chat = chatHarness();
  chat.hq.conversations = [summary({ status: "running", activeTurnId: "id-1" })];
  chat.hq.bootstrap = bootstrap({ messages: storedRun("id-1", 1, "Hello"), throughSeq: 2 });
  await chat.openChat();
  // The given id is found among the first messages of the stored runs, and that check comes before
  // those that throw.
  await chat.get().sendMessage(c1, { text: "Hello" }, "id-1");
  expect(chat.callsOf("chatSend")).toEqual([]);
});

it.each([
  ["refused", apiError("conversation_busy"), { intentStays: false, online: true }],
  ["offline", apiError("gateway_offline"), { intentStays: true, online: false }],
  ["broken", new Error("Socket closed"), { intentStays: true, online: true }],
])("takes a %s message back and leaves nothing working", async (_, error, expected) => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Hello" });
  answer.reject(error);
  await expect(sent).rejects.toBe(error);
  const state = chat.get();
  expect(shown(chat)).toEqual([]);
  expect(state.localTurnIds).toEqual({});
  // Only a refusal settles that the message did not arrive. After the other two errors the intent
  // is kept, because the HQ may have taken the message all the same.
  expect("id-1" in (state.ordinarySendIntentsByConversation[c1] ?? {})).toBe(expected.intentStays);
  expect(state.gatewayOnline).toBe(expected.online);

  if (!expected.intentStays) return;
  // A late accepted frame proves that it did arrive, and the bubble returns with its text from the
  // kept intent.
  await chat.get().applyFrame(accepted("id-1", 1));
  expect(shown(chat)).toEqual(["Hello", "reply"]);
});

it("ends a refused goal command without an error", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "/goal" });
  answer.reject(apiError("validation_failed", { details: { goalCommand: true } }));
  await sent;
  expect(shown(chat)).toEqual([]);
});

it("counts a message as sent when its conversation was closed before its answer", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Hello" });
  await chat.get().closeConversation(c1, "main-chat");
  answer.resolve(accepted("id-1", 1));
  await sent;
  // The run was accepted but nothing has told of its end, so the turn still counts as working
  // until the chat is opened again.
  expect(chat.get().localTurnIds).toHaveProperty([c1]);
  expect(shown(chat)).toEqual(["Hello"]);

  chat.hq.bootstrap = bootstrap({ messages: storedRun("id-1", 1, "Hello"), throughSeq: 3 });
  await chat.get().openConversation(c1, "main-chat");
  expect(shown(chat)).toEqual(["Hello", "reply reply to Hello"]);
  expect(chat.get().localTurnIds).toEqual({});
});

it("leaves nothing working when a run has ended before its answer came to a chat that was left", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Hello" });
  await chat.get().closeConversation(c1, "main-chat");
  // The news of the idle chat arrives while the send is unanswered. The turn is cleared once the
  // answer is in, as the summary's revision is no older than the frame's.
  chat.hq.conversations = [summary({ revision: 3, lastSeq: 3 })];
  await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
  answer.resolve(accepted("id-1", 1));
  await sent;
  await settle();
  expect(chat.get().localTurnIds).toEqual({});
});

it("sends the same words anew once the first ones have arrived, however long ago", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Skipped your questions." });
  answer.reject(new Error("Socket closed"));
  await expect(sent).rejects.toThrow("Socket closed");
  const reopen = async (run: string) => {
    await chat.get().closeConversation(c1, "main-chat");
    chat.hq.bootstrap = bootstrap({ messages: storedRun(run, 1), throughSeq: 3 });
    await chat.get().openConversation(c1, "main-chat");
  };
  // The first history shows that id-1 arrived, which has to drop its intent. The second no longer
  // holds that run, so a surviving intent would make the same words reuse id-1.
  await reopen("id-1");
  await reopen("much later");
  void chat
    .get()
    .sendMessage(c1, { text: "Skipped your questions." })
    .catch(() => {});
  // The turn id is the second argument of chatSend but stands third here, as a recorded call has
  // one element ahead of its arguments.
  const turns = () => chat.callsOf("chatSend").map(([, , turnId]) => turnId);
  // Polled, because sendMessage awaits saved changes before it calls the bridge.
  await expect.poll(turns).toEqual(["id-1", "id-2"]);
});

it("sends the same words anew after a chat was left, and has long gone on, before they were taken", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Go on" });
  await chat.get().closeConversation(c1, "main-chat");
  answer.resolve(accepted("id-1", 1));
  await sent;
  // This history doesn't hold id-1, so the intent can't be settled from it. It is marked as
  // accepted instead, and lostTurnOf passes over such intents.
  chat.hq.bootstrap = bootstrap({ messages: storedRun("much later", 99), throughSeq: 300 });
  await chat.get().openConversation(c1, "main-chat");
  void chat.get().sendMessage(c1, { text: "Go on" });
  const turns = () => chat.callsOf("chatSend").map(([, , turnId]) => turnId);
  await expect.poll(turns).toEqual(["id-1", "id-2"]);
});

it("resolves a send that the HQ took although the re-read that it calls for fails", async () => {
  const { chat, answer } = sendingChat();
  await chat.openChat();
  const sent = chat.get().sendMessage(c1, { text: "Hello" });
  // Replaced only after the opening, which needs a read that works.
  chat.bridge.chatGetInitialState = () => Promise.reject(new Error("Lost"));
  answer.resolve(accepted("id-1", 7));
  await sent;
});

it("sends into an open conversation that is too old for the list", async () => {
  const { chat, answer } = sendingChat();
  chat.hq.conversations = [];
  await chat.get().loadConversations();
  await chat.get().openConversation(c1, "needs-you:1");
  const sent = chat.get().sendMessage(c1, { text: "A table" });
  answer.resolve(accepted("id-1", 1));
  await sent;
  expect(chat.get().conversations).toEqual([]);
  expect(shown(chat)).toEqual(["A table", "reply"]);
});

it.each([
  [
    "while a reply runs",
    { status: "running", activeTurnId: "r1" },
    {},
    "This conversation is read-only",
  ],
  ["to an archived chat", { status: "archived" }, {}, "This conversation is read-only"],
  [
    "into a paused queue",
    {},
    { queuePaused: true },
    "Follow Ups paused. Resume or remove them before sending.",
  ],
] as const)("sends nothing %s", async (_, conversation, queue, message) => {
  const chat = chatHarness();
  chat.hq.conversations = [summary(conversation)];
  chat.hq.bootstrap = bootstrap(queue);
  await chat.openChat();
  await expect(chat.get().sendMessage(c1, { text: "Hello" })).rejects.toThrow(message);
  // Gives a stray send time to reach the bridge, since it would go out only after an await.
  await settle();
  expect(chat.callsOf("chatSend")).toEqual([]);
  expect(shown(chat)).toEqual([]);
});
