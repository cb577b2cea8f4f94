/*
 * Runs the page's chat store against a test HQ and compares the transcript as lines, "> " for what
 * was sent and "< " for replies. Each test first gives the HQ a trial, which scripts its replies
 * and its faults such as delays, refusals and skipped frames. It then acts through the store, or
 * through a second device, and polls until the state has settled. Every test gets an HQ and a chat
 * of its own, closed afterwards.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { messageTo } from "../../../hq/src/testing/test-hq.ts";
import { queuedFollowUps } from "../renderer/chat-state/projection/order.ts";
import { newestReply } from "../renderer/chat-state/projection/replies.ts";
import { type LiveChat, startLiveChat } from "./live-chat.ts";

let live: LiveChat;
beforeEach(async () => {
  live = await startLiveChat();
});
afterEach(() => live.close());

/**
 * A chat without a projection gives undefined, not null, and so doesn't count as idle.
 */
const isIdle = () => live.projection()?.conversation.activeTurnId === null;
/**
 * Looks at the turns this page started. The tests wait for both conditions, as the HQ's state and
 * the page's own may settle at different times.
 */
const isWorking = () => Object.keys(live.get().localTurnIds).length > 0;

it("sends a message, streams its reply, and shows the same when all is read again", async () => {
  live.hq.setTrial({ scenarios: { "2 + 2?": [{ say: "It is four." }] } });
  const sent = live.get().sendMessage(live.chat, { text: "2 + 2?" });
  // Checked before the send is awaited: the message shows at once, without waiting for the HQ.
  expect(live.shown()).toEqual(["> 2 + 2?"]);
  await sent;
  await live.until(() => !isWorking() && isIdle());
  expect(live.shown()).toEqual(["> 2 + 2?", "< It is four."]);

  // Closing and opening again must build the same transcript as the live stream did, with nothing
  // doubled or lost.
  await live.get().closeConversation(live.chat, "main-chat");
  await live.get().openConversation(live.chat, "main-chat");
  expect(live.shown()).toEqual(["> 2 + 2?", "< It is four."]);
});

it("reads the conversation again when a frame is missing, and loses no word", async () => {
  live.hq.setTrial({
    speed: 5,
    scenarios: { go: [{ say: "One two three four five six seven eight nine ten." }] },
    frames: { skip: [4] },
  });
  await live.get().sendMessage(live.chat, { text: "go" });
  await live.until(() => !isWorking() && isIdle());
  // The turn may be over before the missing words are read again, so the end of the text is
  // awaited too.
  await live.until(() => live.shown()[1]?.endsWith("ten."));
  expect(live.shown()).toEqual(["> go", "< One two three four five six seven eight nine ten."]);
});

it("sends once when the conversation is renamed before the HQ acknowledges", async () => {
  // The delay leaves time for the rename and the read that follows it while the message is still
  // unacknowledged.
  live.hq.setTrial({ commands: [{ type: "message", delayMs: 300 }] });
  const before = live.reads();
  const sent = live.get().sendMessage(live.chat, { text: "Hello" });
  await live.hq.client.patchConversation(live.chat, 1, { title: "Greetings" });
  // Another read of the chat's state has begun by now, and the message must still show exactly
  // once.
  await live.until(() => live.reads() > before);
  expect(live.shown()).toEqual(["> Hello"]);
  await sent;
  await live.until(() => !isWorking() && isIdle());
  // One message and one reply; a second send would add lines.
  expect(live.shown()).toHaveLength(2);
});

it("finds an agent's chats though another's fill the list", async () => {
  const { client } = live.hq;
  const sam = { name: "Sam", model: "", systemPrompt: "", tools: [] };
  const { id } = await client.createAgent(sam);
  const chat = await client.createConversation(id, "first");
  const { agentId } = live.conversation;
  // Fifty newer chats of another agent push the one chat of this agent out of the loaded list.
  for (let run = 0; run < 50; run += 1) await client.createConversation(agentId, `run ${run}`);
  await live.reconnect();
  await live.get().loadConversations();
  const own = () => live.get().conversations.filter((row) => row.agentId === id);
  // The chat must be seen to be absent first, or its presence later would not prove that
  // followChatsOf brought it in.
  await live.until(() => own().length === 0);
  live.get().followChatsOf(id);
  await live.until(() => own().length > 0);
  expect(own()).toMatchObject([{ id: chat.id }]);
});

it("takes a refused message back", async () => {
  const refuse = { code: "conversation_busy", error: "Busy.", retryable: true } as const;
  live.hq.setTrial({ commands: [{ type: "message", refuse }] });
  await expect(live.get().sendMessage(live.chat, { text: "Hello" })).rejects.toThrow("Busy.");
  // The message shown in advance is withdrawn and its local turn ended, so the page isn't left
  // waiting for a reply.
  expect(live.shown()).toEqual([]);
  expect(isWorking()).toBe(false);
});

it("holds follow-ups back after a stop until they are resumed", async () => {
  // The wait is far longer than the 8 seconds that until allows, so only the stop can end this
  // turn.
  live.hq.setTrial({ scenarios: { wait: [{ waitMs: 400_000 }], next: [{ say: "Done." }] } });
  await live.get().sendMessage(live.chat, { text: "wait" });
  // The follow-up names the turn it belongs to, so that turn must be known first.
  await live.until(() => live.projection()?.conversation.activeTurnId);
  await live.get().enqueueInput(live.chat, {
    behavior: "followUp",
    commandId: crypto.randomUUID(),
    inputId: crypto.randomUUID(),
    activeTurnId: live.projection()?.conversation.activeTurnId ?? null,
    text: "next",
    images: [],
  });
  live.get().cancelMessage(live.chat);
  await live.until(() => live.projection()?.queuePaused);
  expect(queuedFollowUps(live.projection()?.inputs.values() ?? [])).toHaveLength(1);
  // A new message doesn't slip past the paused queue: the call rejects, and the last transcript
  // has no line for it.
  await expect(live.get().sendMessage(live.chat, { text: "more" })).rejects.toThrow(
    "Response cancelled.",
  );

  // Another device does the same at that moment.
  const phone = await live.hq.follow(live.conversation);
  // Both devices resume from the same queue revision, so one may come too late. The page's call
  // must resolve all the same, and the follow-up must run once.
  phone.send({
    type: "resume_follow_ups",
    id: crypto.randomUUID(),
    conversationId: live.chat,
    expectedQueueRevision: live.projection()?.queueRevision ?? 0,
  });
  await live.get().resumeFollowUps(live.chat);
  phone.close();
  await live.until(() => live.shown().at(-1) === "< Done." && isIdle());
  // The stopped turn said nothing before it ended, so its reply is an empty line.
  expect(live.shown()).toEqual(["> wait", "< ", "> next", "< Done."]);
});

it("shows another device's message above its reply while that streams", async () => {
  const text = "Hello from the phone";
  const words = "word ".repeat(400).trim();
  // 400 words at 300 a second take about 1.3 seconds, enough to catch the reply half written.
  live.hq.setTrial({ speed: 1, scenarios: { [text]: [{ say: words, wordsPerSecond: 300 }] } });
  const phone = await live.hq.follow(live.conversation);
  phone.send(messageTo(live.conversation, text));
  await live.until(() => live.shown().length === 2);
  expect(live.shown()[0]).toBe(`> ${text}`);
  // The shown line is shorter than the full text even with its two leading characters, so the
  // reply is still growing.
  expect(live.shown()[1]?.length).toBeLessThan(words.length);
  await live.until(isIdle);
  expect(live.shown()).toEqual([`> ${text}`, `< ${words}`]);
  phone.close();
});

it("shows another device's message while its run lasts, although the first read of it failed", async () => {
  live.hq.setTrial({
    speed: 1,
    scenarios: { wait: [{ waitMs: 400_000 }] },
    http: [{ route: "GET /conversations/*/bootstrap", status: 500, times: 1 }],
  });
  const phone = await live.hq.follow(live.conversation);
  phone.send(messageTo(live.conversation, "wait"));
  await live.until(() => live.shown()[0] === "> wait");
  expect(isIdle()).toBe(false);
  phone.close();
});

it("goes on with a chat of which the HQ no longer has what was missed", async () => {
  const refuse = { code: "unavailable", error: "These are gone.", retryable: true } as const;
  live.hq.setTrial({
    speed: 5,
    scenarios: { go: [{ say: "One two three four five six seven eight nine ten." }] },
    frames: { closeAfter: { seq: 4, code: 1011 } },
    commands: [{ type: "subscribe_conversation", refuse, times: 1 }],
  });
  await live.get().sendMessage(live.chat, { text: "go" });
  await live.until(() => !isWorking() && isIdle());
  await live.until(() => live.shown()[1]?.endsWith("ten."));
  // A second message shows that the chat still works afterwards: two messages and two replies make
  // four lines.
  await live.get().sendMessage(live.chat, { text: "Hello" });
  await live.until(() => !isWorking() && isIdle());
  expect(live.shown()).toHaveLength(4);
});

it("lists a chat that began elsewhere right after a reconnect", async () => {
  // The slow answer leaves a gap after the reconnect in which the new chat begins; it must be
  // listed nevertheless.
  live.hq.setTrial({ http: [{ route: "GET /events", delayMs: 300, times: 1 }] });
  await live.reconnect();
  await live.get().loadConversations();
  const { id } = await live.hq.newConversation();
  await live.until(() => live.get().conversations.some((chat) => chat.id === id));
});

it("goes on with the words of a sub-agent whose card is opened while it speaks", async () => {
  // 60 words at 30 a second last about 2 seconds, so the card can be opened while the sub-agent
  // speaks.
  const steps = [{ say: "word ".repeat(60), wordsPerSecond: 30 }];
  const scout = { type: "general", name: "Scout", description: "Look.", report: "Seen.", steps };
  live.hq.setTrial({ speed: 1, scenarios: { go: [{ subagents: [scout] }] } });
  await live.get().sendMessage(live.chat, { text: "go" });
  await live.until(() => live.get().subagents.length > 0);
  const { subscribeSubagent, subagents } = live.get();
  const id = subagents[0]?.id ?? "";
  subscribeSubagent(id);
  await live.until(() => live.get().isSubagentSubscribed(id));

  const reply = () => {
    const projection = live.get().projections[id];
    return projection && newestReply(projection);
  };
  // The length of the events as JSON grows with new words, whether they extend an event or come as
  // another.
  const told = () => JSON.stringify(reply()?.content.events).length;
  const before = told();
  await live.until(() => told() > before);
  // Still streaming, so the growth came from live words and not from the finished reply.
  expect(reply()?.status).toBe("streaming");
});
