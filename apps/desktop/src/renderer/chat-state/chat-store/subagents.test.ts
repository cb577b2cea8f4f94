import { expect, it } from "vitest";
import type { SubagentEntry } from "../../../shared/conversations.ts";
import { draftKey, keepDraft, readDraft } from "../../drafts/drafts.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { failure } from "../../testing/fake-bridge.ts";
import { messagesInOrder } from "../projection/messages.ts";
import { subagentDraft } from "../subagent-rows.ts";
import { accepted, c1, done, event, storedRun, summary, word } from "../testing/fixtures.ts";
import { concerns } from "./reopening.ts";
import { apiError, chatHarness, settle } from "./testing/harness.ts";

const child = (changes: Partial<SubagentEntry> = {}): SubagentEntry => ({
  id: "s1",
  status: "running",
  type: "researcher",
  name: "Ada's helper",
  description: "Looks things up",
  toolCallCount: 0,
  startedAt: "2026-01-05T12:00:00Z",
  ...changes,
});
const inChild = { conversationId: "s1" };

async function watchingChat(changes: Parameters<typeof chatHarness>[0] = {}) {
  const chat = chatHarness({ subagentsList: async () => [child()], ...changes });
  await chat.openChat();
  chat.get().subscribeSubagent("s1");
  await settle();
  return chat;
}
/** What its card shows. */
function rows({ get }: Awaited<ReturnType<typeof watchingChat>>) {
  const projection = get().projections.s1;
  return projection && messagesInOrder(projection).map(({ id, status }) => `${id} ${status}`);
}

it("reads the list every 20 seconds while a sub-agent runs", async () => {
  const chat = await watchingChat();
  const reads = () => chat.callsOf("subagentsList").length;
  const before = reads();
  await chat.advance(40_000);
  expect(reads()).toBe(before + 2);
  chat.bridge.subagentsList = async () => [child({ status: "done" })];
  await chat.advance(20_000);
  expect(chat.nextWait()).toBeNull();
});

it("reads the list again when the chat screen comes back, which heard of nothing meanwhile", async () => {
  const chat = chatHarness();
  await chat.get().loadConversations();
  const leave = chat.get().retainMainChatSurface();
  await chat.get().selectConversation(c1);
  leave();
  chat.bridge.subagentsList = async () => [child({ status: "done" })];
  chat.get().retainMainChatSurface();
  await settle();
  expect(chat.get().subagents).toHaveLength(1);
});

it("drops an older answer, and one for a chat that isn't selected any more", async () => {
  const chat = await watchingChat();
  const answers: PromiseWithResolvers<SubagentEntry[]>[] = [];
  chat.bridge.subagentsList = () => {
    answers.push(Promise.withResolvers());
    return answers.at(-1)?.promise ?? Promise.resolve([]);
  };
  void chat.get().refreshSubagents();
  void chat.get().refreshSubagents();
  answers[1]?.resolve([child({ id: "newer" })]);
  await settle();
  answers[0]?.resolve([child({ id: "older" })]);
  await settle();
  expect(chat.get().subagents.map(({ id }) => id)).toEqual(["newer"]);

  void chat.get().refreshSubagents();
  chat.get().closeTab("c1");
  answers[2]?.resolve([child()]);
  await settle();
  expect(chat.get().subagents).toEqual([]);
});

it("keeps a card's sub-agent subscribed while the page is redrawn", async () => {
  const chat = await watchingChat();
  expect(chat.get().isSubagentSubscribed("s1")).toBe(true);
  chat.get().unsubscribeSubagent("s1");
  chat.get().subscribeSubagent("s1");
  await settle();
  expect(chat.callsOf("chatUnsubscribeConversation")).toEqual([]);
  chat.get().unsubscribeSubagent("s1");
  await settle();
  expect(chat.callsOf("chatUnsubscribeConversation")).toHaveLength(1);
});

it("shows no banner for a sub-agent's lost link, and revives it under its open card", async () => {
  const chat = await watchingChat();
  chat.get().handleConnectionIssue({
    conversation: { id: "s1", origin: "gateway" },
    kind: "server",
    message: "Lost",
    retryable: true,
  });
  const { connectionIssue: issue, selectedKey: selected } = chat.get();
  expect(issue !== null && concerns(issue, selected)).toBe(false);
  expect(chat.get().isSubagentSubscribed("s1")).toBe(false);
  await chat.advance(1000);
  expect(chat.get().isSubagentSubscribed("s1")).toBe(true);
  expect(chat.get().connectionIssue).toBeNull();
});

it("follows a sub-agent whose card is opened before the chats are listed", async () => {
  const chat = chatHarness({ chatListConversations: () => new Promise(() => {}) });
  void chat.get().loadConversations();
  chat.store.setState({ selectedKey: c1 });
  chat.get().retainMainChatSurface();
  chat.get().subscribeSubagent("s1");
  await settle();
  expect(chat.get().isSubagentSubscribed("s1")).toBe(true);
});

it("shows a message at once and follows the turn that it starts", async () => {
  const answer = Promise.withResolvers<{ ok: true }>();
  const chat = await watchingChat({ subagentResume: () => answer.promise });
  const typed = draftKey(...subagentDraft(c1, "s1"));
  keepDraft(typed, "Go on ");
  const resumed = chat.get().resumeSubagent("s1", "Go on");
  expect(rows(chat)).toEqual(["optimistic:id-1 accepted"]);

  await chat.get().applyFrame(accepted("r1", 1, { ...inChild, requestId: "id-1" }));
  void chat.get().applyFrame({ ...event("r1", 2, word("On it")), ...inChild });
  await chat.draw();
  expect(rows(chat)).toEqual(["r1-user accepted", "r1-reply streaming"]);

  answer.resolve({ ok: true });
  await expect(resumed).resolves.toBe(true);
  expect(chat.get().subagentUi.s1).toMatchObject({ sending: null });
  expect(readDraft(typed, "")).toBe("");
  const lists = chat.callsOf("subagentsList").length;
  await chat.get().applyFrame({ ...done("r1", 3), ...inChild });
  expect(rows(chat)).toEqual(["r1-user accepted", "r1-reply completed"]);
  expect(chat.callsOf("subagentsList")).toHaveLength(lists + 1);
});

it("catches up when the conversation was read ahead of its frames, and doubles no message", async () => {
  const chat = await watchingChat({ subagentResume: async () => ({ ok: true }) });
  await chat.get().resumeSubagent("s1", "Go on");
  await chat.get().resumeSubagent("s1", "Go on");
  expect(rows(chat)).toEqual(["optimistic:id-1 accepted", "optimistic:id-2 accepted"]);

  const messages = [...storedRun("r1", 1, "Go on"), ...storedRun("r2", 3, "Go on")];
  chat.hq.conversations = [summary(), summary({ id: "s1", kind: "subagent", revision: 2 })];
  chat.hq.bootstrap = { ...chat.hq.bootstrap, messages, throughSeq: 3 };
  const conversation = { id: "s1", origin: "gateway" } as const;
  await chat.get().invalidateConversation({ type: "changed", conversation });
  await settle();
  expect(rows(chat)).toEqual(messages.map(({ id }) => `${id} completed`));
});

it.each([
  ["refused", async () => ({ ok: false as const, reason: "It has finished" }), "It has finished"],
  ["failed", () => Promise.reject(new Error("Offline")), "Offline"],
])("takes back a message that %s and says why", async (_, subagentResume, notice) => {
  const chat = await watchingChat({ subagentResume });
  await expect(chat.get().resumeSubagent("s1", "Go on")).resolves.toBe(false);
  expect(rows(chat)).toEqual([]);
  expect(chat.get().subagentUi.s1).toMatchObject({ notice, sending: null });
});

it("tells whoever has left the chat that its sub-agent goes on", async () => {
  const chat = await watchingChat({ subagentStop: () => Promise.reject(new Error("Busy.")) });
  const told = () => useUndoToastStore.getState().toast?.message;
  const leave = chat.get().retainMainChatSurface();
  await chat.get().stopSubagent("s1");
  expect(told()).toBeUndefined();
  const stopped = chat.get().stopSubagent("s1");
  leave();
  await stopped;
  expect(told()).toBe("Stopping a sub-agent in “New Conversation”: Busy.");
});

it("sends and stops once when the answer is lost, and keeps what was written", async () => {
  const lost = failure("Try again", "hqAnswerLost");
  const requests: (string | undefined)[] = [];
  const chat = await watchingChat({
    subagentResume: async (_, __, requestId) => {
      requests.push(requestId);
      throw lost;
    },
    subagentStop: () => Promise.reject(lost),
  });
  const typed = draftKey(...subagentDraft(c1, "s1"));
  keepDraft(typed, "Go on");
  const resumed = chat.get().resumeSubagent("s1", "Go on");
  keepDraft(typed, "Go on\nwith tests");
  await expect(resumed).resolves.toBe(false);
  expect(requests).toEqual(["id-1"]);
  expect(readDraft(typed, "")).toBe("Go on\nwith tests");

  chat.bridge.subagentsList = async () => [child({ status: "cancelled" })];
  await chat.get().stopSubagent("s1");
  expect(chat.get().subagentUi.s1).toMatchObject({ notice: null, sending: null });
});

it("tells of a transcript that can't be read until it has been", async () => {
  const chat = chatHarness();
  await chat.openChat();
  const { chatGetInitialState } = chat.bridge;
  chat.bridge.chatGetInitialState = () => Promise.reject(new Error("Too busy"));
  chat.get().subscribeSubagent("s1");
  await settle();
  expect(chat.get().openErrorByConversation).toEqual({ s1: "Too busy" });
  Object.assign(chat.bridge, { chatGetInitialState });
  await chat.get().loadSubagentTranscript("s1");
  expect(chat.get().openErrorByConversation).toEqual({});
  expect(rows(chat)).toEqual([]);
});

it("follows a sub-agent whose card was opened while the HQ was away", async () => {
  const chat = chatHarness({ subagentsList: async () => [child()] });
  await chat.openChat();
  const { chatGetInitialState } = chat.bridge;
  chat.bridge.chatGetInitialState = () => Promise.reject(apiError("gateway_offline"));
  chat.get().subscribeSubagent("s1");
  await settle();
  chat.hq.bootstrap = { ...chat.hq.bootstrap, messages: storedRun("r1", 1) };
  Object.assign(chat.bridge, { chatGetInitialState });
  await chat.advance(2000);
  expect(chat.get().openErrorByConversation).toEqual({});
  expect(rows(chat)).toEqual(["r1-user completed", "r1-reply completed"]);
});

it("leaves a transcript on show whose card is opened again while the HQ is away", async () => {
  const chat = await watchingChat();
  chat.get().unsubscribeSubagent("s1");
  await settle();
  chat.bridge.chatGetInitialState = () => Promise.reject(apiError("gateway_offline"));
  chat.get().subscribeSubagent("s1");
  await settle();
  expect(chat.get().openErrorByConversation).toEqual({});
  expect(chat.get().projections).toHaveProperty(["s1"]);
});

it("shows what a sub-agent never heard only until another chat is selected", async () => {
  const chat = await watchingChat({ subagentResume: async () => ({ ok: true }) });
  chat.hq.conversations = [summary(), summary({ id: "c2" })];
  await chat.get().resumeSubagent("s1", "Go on");
  expect(rows(chat)).toHaveLength(1);
  await chat.get().selectConversation("c2");
  await chat.get().selectConversation(c1);
  chat.get().subscribeSubagent("s1");
  await settle();
  expect(rows(chat)).toEqual([]);
});

it("keeps the sub-agents when their chat is selected again", async () => {
  const chat = await watchingChat();
  await chat.get().selectConversation(c1);
  expect(chat.get().isSubagentSubscribed("s1")).toBe(true);
});

it("forgets a chat's sub-agents when another is selected", async () => {
  const chat = await watchingChat();
  chat.get().toggleSubagent("s1");
  chat.hq.conversations = [summary(), summary({ id: "c2" })];
  await chat.get().selectConversation("c2");
  expect(chat.get().subagentUi).toEqual({});
  expect(chat.get().conversationOwnersByConversation).toEqual({ c2: ["main-chat"] });
  expect(chat.get().selectedKey).not.toEqual(c1);
});

it("still tells of a message on its way, and why it failed, when its chat is selected again", async () => {
  const answer = Promise.withResolvers<{ ok: false; reason: string }>();
  const chat = await watchingChat({ subagentResume: () => answer.promise });
  chat.hq.conversations = [summary(), summary({ id: "c2" })];
  const c2 = "c2";
  const resumed = chat.get().resumeSubagent("s1", "Go on");
  await chat.get().selectConversation(c2);
  await chat.get().selectConversation(c1);
  expect(chat.get().subagentUi.s1?.sending).toBe("Go on");

  await chat.get().selectConversation(c2);
  answer.resolve({ ok: false, reason: "It has finished" });
  await resumed;
  expect(useUndoToastStore.getState().toast?.message).toMatch(
    /^Your message to a sub-agent in “.*”: It has finished$/,
  );
  await chat.get().selectConversation(c1);
  expect(chat.get().subagentUi.s1).toMatchObject({ sending: null, notice: "It has finished" });
});
