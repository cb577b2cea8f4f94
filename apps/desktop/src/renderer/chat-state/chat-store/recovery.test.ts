import { describe, expect, it } from "vitest";
import { type ConversationSummary, EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { refOf } from "../conversation-keys.ts";
import { c1, summary } from "../testing/fixtures.ts";
import { apiError, chatHarness, settle } from "./testing/harness.ts";

const c2 = "c2";
const cached = summary({ offline: true });
const lost = { conversation: refOf(c1), kind: "server", message: "Lost", retryable: true } as const;

async function openChats() {
  const chat = chatHarness();
  chat.hq.conversations = [summary(), summary({ id: "c2" })];
  await chat.openChat();
  return { ...chat, sound: { ...chat.bridge } };
}

describe("one answer from the cache", () => {
  it.each(["list", "summary"])(
    "for a %s is offline only until the HQ is asked again",
    async (read) => {
      const chat = await openChats();
      chat.bridge.chatGetConversation = async () => cached;
      chat.bridge.chatListConversations = async () => ({
        items: [cached],
        nextCursor: null,
        authority: "gateway",
        gatewayOnline: false,
      });
      if (read === "list") await chat.get().loadConversations();
      else await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
      expect(chat.get().gatewayOnline).toBe(false);

      Object.assign(chat.bridge, chat.sound);
      const subscriptions = chat.callsOf("chatSubscribeConversation").length;
      await chat.advance(1000);
      expect(chat.get().gatewayOnline).toBe(true);
      expect(chat.get().conversations.some(({ offline }) => offline)).toBe(false);
      expect(chat.callsOf("chatSubscribeConversation")).toHaveLength(subscriptions + 1);
      expect(chat.nextWait()).toBeNull();
    },
  );
});

it.each([
  { isNoticed: true, isLeft: false },
  { isNoticed: true, isLeft: true },
  { isNoticed: false, isLeft: false },
  { isNoticed: false, isLeft: true },
])(
  "takes a chat as it is on an HQ that came back without its last changes (%j)",
  async ({ isNoticed, isLeft }) => {
    const chat = await openChats();
    await chat.get().sendMessage(c1, { text: "Hello" });
    const running = summary({ status: "running", activeTurnId: "id-1", revision: 9 });
    chat.hq.conversations = [running, summary({ id: "c2" })];
    await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    if (isLeft) await chat.get().selectConversation(c2);
    if (isNoticed) {
      chat.bridge.chatGetConversation = () => Promise.reject(apiError("gateway_offline"));
      const { invalidateConversation } = chat.get();
      await invalidateConversation({ type: "changed", conversation: refOf(c2) }).catch(() => {});
    }

    Object.assign(chat.bridge, chat.sound, {
      chatSubscribeConversation: async (_: unknown, sinceSeq: number) => {
        if (sinceSeq > 0) throw apiError("unavailable");
      },
    });
    const found = [summary({ id: "c2" }), summary()];
    chat.hq.conversations = found;
    const conversation = EVERY_CONVERSATION;
    if (isNoticed) await chat.advance(1000);
    else await chat.get().invalidateConversation({ type: "changed", conversation });
    await settle();
    expect(chat.get().conversations).toEqual(found);
    expect(chat.get().localTurnIds).toEqual({});
    expect(chat.get().subscribedConversations).toHaveProperty([isLeft ? "c2" : c1]);
  },
);

it("asks the HQ again as soon after much that failed at once as after one failure", async () => {
  const chat = await openChats();
  chat.bridge.chatGetConversation = () => Promise.reject(apiError("gateway_offline"));
  for (const conversation of [c1, c2, c1].map(refOf)) {
    const told = chat.get().invalidateConversation({ type: "changed", conversation });
    await expect(told).rejects.toThrow("gateway_offline");
  }
  expect(chat.get().gatewayOnline).toBe(false);
  Object.assign(chat.bridge, chat.sound);
  await chat.advance(1000);
  expect(chat.get().gatewayOnline).toBe(true);
});

describe("going back to a chat that can't be read", () => {
  async function goBack(failure: Error) {
    const chat = await openChats();
    await chat.get().selectConversation(c2);
    chat.bridge.chatGetInitialState = () => Promise.reject(failure);
    await expect(chat.get().selectConversation(c1)).rejects.toThrow();
    Object.assign(chat.bridge, chat.sound);
    return chat;
  }

  it.each(["unavailable", "gateway_offline"])("is tried again after %s", async (code) => {
    const chat = await goBack(apiError(code));
    expect(chat.get().connectionIssue).toMatchObject({ conversation: refOf(c1), retryable: true });
    await chat.advance(1000);
    expect(chat.get().connectionIssue).toBeNull();
    expect(chat.get().subscribedConversations).toHaveProperty([c1]);
  });

  it("says why not when that can't help, also after the list was read again", async () => {
    const chat = await goBack(apiError("invalid", { retryable: false }));
    await chat.get().loadConversations();
    expect(chat.get().connectionIssue?.message).toBe("HQ: invalid");
    expect(chat.nextWait()).toBeNull();
  });
});

it("tells that the open chat isn't live while it can't be read after the HQ was reached anew", async () => {
  const chat = await openChats();
  chat.bridge.chatGetInitialState = () => Promise.reject(apiError("unavailable"));
  await chat.get().invalidateConversation({ type: "changed", conversation: EVERY_CONVERSATION });
  expect(chat.get().connectionIssue).toMatchObject({ conversation: refOf(c1), retryable: true });
  Object.assign(chat.bridge, chat.sound);
  await chat.advance(1000);
  expect(chat.get().connectionIssue).toBeNull();
  expect(chat.get().subscribedConversations).toHaveProperty([c1]);
});

it("has no link to renew for a chat that was archived while it was open", async () => {
  const chat = await openChats();
  chat.hq.conversations = [summary({ status: "archived", revision: 2 })];
  await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
  chat.bridge.chatSubscribeConversation = () => Promise.reject(apiError("x", { retryable: false }));
  await chat.get().invalidateConversation({ type: "changed", conversation: EVERY_CONVERSATION });
  expect(chat.get().connectionIssue).toBeNull();

  Object.assign(chat.bridge, chat.sound);
  chat.hq.conversations = [summary({ revision: 3 })];
  await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
  expect(chat.get().subscribedConversations).toHaveProperty([c1]);
});

it("ends a chat's issue with the chat, and lets no other chat's issue hide it before", async () => {
  const chat = await openChats();
  await chat.get().openConversation(c2, "office");
  chat.get().handleConnectionIssue(lost);
  chat.get().handleConnectionIssue({ ...lost, conversation: refOf(c2) });
  expect(chat.get().connectionIssue).toBe(lost);
  chat.get().closeTab(c1);
  expect(chat.get().connectionIssue).toBeNull();
});

it.each<[string, Partial<ConversationSummary>]>([
  ["whose run has died since it was open", { status: "interrupted" }],
  ["that is archived", { status: "archived" }],
])("deletes a chat %s", async (_, now) => {
  const chat = chatHarness({ chatDeleteConversation: async () => {} });
  chat.hq.conversations = [summary({ status: "running", activeTurnId: "r1", revision: 2 })];
  await chat.openChat();
  await expect(chat.get().deleteConversation(c1)).rejects.toThrow("Stop the reply first.");
  chat.get().closeTab(c1);
  chat.hq.conversations = [summary({ ...now, revision: 3 })];
  await chat.get().loadConversations();
  await chat.get().deleteConversation(c1);
  expect(chat.callsOf("chatDeleteConversation")).toEqual([
    ["chatDeleteConversation", refOf(c1), 3],
  ]);
});

it("begins anew with another HQ, and nothing that was under way for the last one gets in", async () => {
  const chat = await openChats();
  const late = Promise.withResolvers<ConversationSummary>();
  chat.bridge.chatGetConversation = () => late.promise;
  const selected = chat.get().selectConversation("c3");
  chat.get().handleConnectionIssue(lost);

  resetHqStores();
  // The new store's counters come to stand where the late selection expects them.
  chat.get().retainMainChatSurface();
  chat.get().reserveMainChatSelection();
  chat.get().reserveMainChatSelection();
  late.resolve(summary({ id: "c3" }));
  await selected;
  await settle();
  chat.calls.length = 0;
  await chat.advance(60_000);
  expect(chat.calls).toEqual([]);
  const { conversations, projections, conversationOwnersByConversation, openTabKeys } = chat.get();
  expect([conversations, projections, conversationOwnersByConversation, openTabKeys]).toEqual([
    [],
    {},
    {},
    [],
  ]);
});
