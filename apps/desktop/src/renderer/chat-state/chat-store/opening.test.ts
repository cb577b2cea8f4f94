import { describe, expect, it } from "vitest";
import type { ConversationBootstrap } from "../../../shared/conversations.ts";
import { refOf } from "../conversation-keys.ts";
import {
  accepted,
  bootstrap,
  c1,
  done,
  event,
  listOf,
  storedRun,
  summary,
  word,
} from "../testing/fixtures.ts";
import { apiError, chatHarness, settle } from "./testing/harness.ts";

const c2 = "c2";
const lost = (more = {}) => ({
  conversation: refOf(c1),
  kind: "server" as const,
  message: "Connection to this conversation lost. Reconnecting…",
  retryable: true,
  ...more,
});

describe("holding a conversation open", () => {
  it("reads and subscribes once for all owners and lets go after the last", async () => {
    const chat = chatHarness();
    const { openConversation, closeConversation } = chat.get();
    const opened = openConversation(c1, "main-chat");
    expect(openConversation(c1, "office")).toBe(opened);
    await opened;
    await closeConversation(c1, "main-chat");
    await closeConversation(c1, "main-chat");
    expect(chat.calls).toEqual([
      ["chatGetInitialState", refOf(c1)],
      ["chatSubscribeConversation", refOf(c1), 0],
    ]);
    await closeConversation(c1, "office");
    expect(chat.calls.at(-1)).toEqual(["chatUnsubscribeConversation", refOf(c1)]);
    expect(chat.get().projections[c1]).toBeDefined();
  });

  it("keeps the chats that were closed last, the selected one and one with a message on its way", async () => {
    const chat = chatHarness({ chatSend: () => new Promise(() => {}) });
    const others = Array.from({ length: 30 }, (_, at) => `other-${at}`);
    chat.hq.conversations = [c1, c2, ...others].map((id) => summary({ id }));
    await chat.openChat();
    void chat.get().sendMessage(c1, { text: "Hello" });
    await chat.get().selectConversation(c2);
    chat.get().retainMainChatSurface()();
    for (const key of others) {
      await chat.get().openConversation(key, "office");
      await chat.get().closeConversation(key, "office");
    }
    const kept = ["c1", "c2", ...others.slice(-18)];
    expect(Object.keys(chat.get().projections)).toEqual(kept);
  });

  it("doesn't subscribe to an archived chat, nor to one that was closed meanwhile", async () => {
    const chat = chatHarness();
    chat.hq.conversations = [summary({ status: "archived" })];
    await chat.get().openConversation(c1, "main-chat");
    expect(chat.get().projections[c1]).toBeDefined();

    const opened = chat.get().openConversation(c2, "main-chat");
    await chat.get().closeConversation(c2, "main-chat");
    await opened;
    expect(chat.get().projections.c2).toBeUndefined();
    expect(chat.callsOf("chatSubscribeConversation")).toEqual([]);
  });

  it.each([
    ["on show", ["chatCancel"]],
    ["left", ["chatCancel", "chatUnsubscribeConversation"]],
  ])("lets a stop wait for its link, in a chat that is %s by then", async (state, calls) => {
    const linked = Promise.withResolvers<void>();
    const chat = chatHarness({ chatSubscribeConversation: () => linked.promise });
    chat.hq.conversations = [summary({ status: "running", activeTurnId: "r1" })];
    const opened = chat.openChat();
    await settle();
    const before = chat.calls.length;
    chat.get().cancelMessage(c1);
    if (state === "left") await chat.get().closeConversation(c1, "main-chat");
    await settle();
    expect(chat.calls).toHaveLength(before);
    linked.resolve();
    await opened;
    await settle();
    expect(chat.calls.slice(before).map(([name]) => name)).toEqual(calls);
  });

  it("stops a reply that a reload has brought back before the list of chats", async () => {
    const chat = chatHarness({ chatListConversations: () => Promise.reject(new Error("Busy")) });
    chat.hq.conversations = [summary({ status: "running", activeTurnId: "r1" })];
    chat.store.setState({ selectedKey: c1 });
    chat.get().retainMainChatSurface();
    await settle();
    chat.get().cancelMessage(c1);
    expect(chat.callsOf("chatCancel")).toEqual([["chatCancel", refOf(c1), "r1", "id-1"]]);
  });

  it("keeps why an opening failed until one succeeds", async () => {
    const chat = chatHarness({ chatGetInitialState: () => Promise.reject(new Error("No route")) });
    await expect(chat.get().openConversation(c1, "main-chat")).rejects.toThrow("No route");
    const said = new Set<string | undefined>();
    chat.store.subscribe(({ openErrorByConversation }) => said.add(openErrorByConversation[c1]));
    await chat.advance(3000);
    expect(chat.callsOf("chatGetInitialState")).toHaveLength(3);
    expect([...said]).toEqual(["No route"]);
    chat.bridge.chatGetInitialState = async () => bootstrap();
    await chat.get().openConversation(c1, "main-chat");
    expect(chat.get().openErrorByConversation).toEqual({});
  });
});

describe("a gap in the stream", () => {
  it("causes one re-read, and what comes late changes nothing", async () => {
    const chat = chatHarness();
    await chat.openChat();
    await chat.get().applyFrame(accepted("r1", 1));
    const reads = chat.callsOf("chatGetInitialState").length;

    chat.hq.bootstrap = bootstrap({ messages: storedRun("r1", 1), throughSeq: 6 });
    const frames = [4, 5].map((seq) => chat.get().applyFrame(event("r1", seq)));
    await chat.draw();
    await Promise.all(frames);
    expect(chat.callsOf("chatGetInitialState")).toHaveLength(reads + 1);
    expect(chat.callsOf("chatSubscribeConversation").at(-1)).toEqual([
      "chatSubscribeConversation",
      refOf(c1),
      6,
    ]);

    const projection = chat.get().projections[c1];
    void chat.get().applyFrame(event("r1", 5));
    await chat.draw();
    expect(chat.get().projections[c1]).toBe(projection);
  });

  it("shows another device's message though its reply streams on while it is read", async () => {
    const reads: PromiseWithResolvers<ConversationBootstrap>[] = [];
    const chat = chatHarness();
    await chat.openChat();
    chat.bridge.chatGetInitialState = () => {
      reads.push(Promise.withResolvers());
      return reads.at(-1)?.promise ?? Promise.reject();
    };
    const invalidated = chat
      .get()
      .invalidateConversation({ type: "changed", conversation: refOf(c1) });
    await settle();
    const started = chat.get().applyFrame(accepted("r1", 1));
    reads[0]?.resolve(bootstrap());
    await settle();
    void chat.get().applyFrame(event("r1", 2, word("On ")));
    void chat.get().applyFrame(event("r1", 3, word("and on")));
    const [user, reply] = storedRun("r1", 1);
    const streaming = { ...reply, status: "streaming", content: { type: "assistant", events: [] } };
    reads[1]?.resolve(bootstrap({ messages: [user, streaming as typeof reply], throughSeq: 1 }));
    await Promise.all([started, invalidated]);

    const projection = chat.get().projections[c1];
    expect(reads).toHaveLength(2);
    expect(projection?.timeline).toMatchObject([
      { messageId: "r1-user" },
      { messageId: "r1-reply" },
    ]);
    expect(projection?.messages.get("r1-reply")?.content).toMatchObject({
      events: [word("On "), word("and on")],
    });
    expect(projection?.lastAppliedSeq).toBe(3);
  });

  it("shows another device's message at a second try too, though no other news come", async () => {
    const chat = chatHarness();
    await chat.openChat();
    const { chatGetInitialState } = chat.bridge;
    chat.hq.bootstrap = bootstrap({ messages: storedRun("r1", 1), throughSeq: 1 });
    chat.bridge.chatGetInitialState = () => Promise.reject(apiError("unavailable"));
    await expect(chat.get().applyFrame(accepted("r1", 1))).rejects.toThrow("unavailable");
    chat.bridge.chatGetInitialState = chatGetInitialState;
    await chat.advance(1000);
    expect(chat.get().projections[c1]?.messages.has("r1-user")).toBe(true);
  });

  it("loses no word when the conversation is read twice at once", async () => {
    const chat = chatHarness();
    await chat.openChat();
    const [user, reply] = storedRun("r1", 1);
    chat.hq.bootstrap = bootstrap({ messages: [user, reply] as never, throughSeq: 1 });
    await chat.get().applyFrame(accepted("r1", 1));

    const read = Promise.withResolvers<ConversationBootstrap>();
    chat.bridge.chatGetInitialState = () => read.promise;
    const news = ["c1", "*"].map((id) =>
      chat
        .get()
        .invalidateConversation({ type: "changed", conversation: { id, origin: "gateway" } }),
    );
    await settle();
    void chat.get().applyFrame(event("r1", 2, word("On")));
    await chat.draw();
    read.resolve(chat.hq.bootstrap);
    await Promise.all(news);
    expect(chat.get().projections[c1]?.lastAppliedSeq).toBe(2);
  });
});

it.each(["is open", "is being opened"])(
  "reads a chat again that %s and changes meanwhile",
  async (how) => {
    const chat = chatHarness();
    if (how === "is open") await chat.openChat();
    const reads = [1, 2].map(() => Promise.withResolvers<ConversationBootstrap>());
    let read = 0;
    chat.bridge.chatGetInitialState = () => reads[read++]?.promise ?? Promise.reject();
    const tell = () =>
      chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    const news = how === "is open" ? [tell(), tell()] : [chat.openChat()];
    await settle();
    news.push(tell(), tell());
    await settle();
    for (const messages of [[], storedRun("r1", 1)]) {
      reads[read - 1]?.resolve(bootstrap({ messages }));
      await settle();
    }
    await Promise.all(news);
    expect(read).toBe(2);
    expect(chat.get().projections[c1]?.messages.has("r1-user")).toBe(true);
  },
);

it("subscribes again after a reconnect though news of the chat are being read just then", async () => {
  const chat = chatHarness();
  await chat.openChat();
  const subscribed = chat.callsOf("chatSubscribeConversation").length;
  const reads = [1, 2].map(() => Promise.withResolvers<ConversationBootstrap>());
  let read = 0;
  chat.bridge.chatGetInitialState = () => reads[read++]?.promise ?? Promise.reject();
  const news = ["c1", "*"].map(async (id) => {
    const conversation = { id, origin: "gateway" } as const;
    await chat.get().invalidateConversation({ type: "changed", conversation });
  });
  await settle();
  expect(read).toBe(2);
  for (const { resolve } of reads) {
    resolve(bootstrap());
    await settle();
  }
  await Promise.all(news);
  expect(chat.callsOf("chatSubscribeConversation")).toHaveLength(subscribed + 1);
});

it("applies words ten times a second, not at every frame, while no chat is on show", async () => {
  const chat = chatHarness();
  await chat.get().loadConversations();
  await chat.get().openConversation(c1, "office");
  await chat.get().applyFrame(accepted("r1", 1));
  void chat.get().applyFrame(event("r1", 2, word("On")));
  await chat.draw();
  expect(chat.get().projections[c1]?.lastAppliedSeq).toBe(1);
  await chat.advance(100);
  expect(chat.get().projections[c1]?.lastAppliedSeq).toBe(2);
});

it("reads an open chat once for each reply, and for all that has no frame", async () => {
  const chat = chatHarness();
  await chat.openChat();
  await chat.get().sendMessage(c1, { text: "Hello" });
  const turnId = String(chat.callsOf("chatSend")[0]?.[2]);
  const { activeTurnId } = chat.get().projections[c1]?.conversation ?? {};
  expect(activeTurnId).toBe(turnId);
  const before = chat.calls.length;
  const news = async (changes: object) => {
    chat.hq.conversations = [summary(changes)];
    await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    return chat.calls.slice(before).map(([method]) => method);
  };
  const running = { status: "running", activeTurnId: turnId, revision: 2 };
  expect(await news(running)).toEqual(["chatGetConversation"]);
  expect(await news(running)).toEqual([
    "chatGetConversation",
    "chatGetConversation",
    "chatGetInitialState",
  ]);

  await chat.get().applyFrame(done(turnId, 2));
  chat.hq.bootstrap = bootstrap({ messages: storedRun(turnId, 1), throughSeq: 2 });
  expect((await news({ revision: 3 })).slice(3)).toEqual([
    "chatGetConversation",
    "chatGetInitialState",
  ]);
});

describe("a lost link", () => {
  async function losingChat() {
    const chat = chatHarness();
    await chat.openChat();
    chat.bridge.chatGetInitialState = () => Promise.reject(new Error("Lost"));
    return chat;
  }
  const tries = (chat: ReturnType<typeof chatHarness>) =>
    chat.callsOf("chatGetInitialState").length;

  it("is tried after 1, 2, 4, 8, 16, 30, 30 and 30 seconds, then given up until asked", async () => {
    const chat = await losingChat();
    const before = tries(chat);
    chat.get().handleConnectionIssue(lost());
    for (const [index, seconds] of [1, 2, 4, 8, 16, 30, 30, 30].entries()) {
      await chat.advance(seconds * 1000 - 1);
      expect(tries(chat)).toBe(before + index);
      await chat.advance(1);
      expect(tries(chat)).toBe(before + index + 1);
    }
    expect(chat.nextWait()).toBeNull();
    const gaveUp = "Could not reconnect to this conversation.";
    expect(chat.get().connectionIssue).toMatchObject({ message: gaveUp, retryable: false });

    chat.get().handleConnectionIssue(lost());
    expect(chat.get().connectionIssue?.message).toBe(gaveUp);

    chat.bridge.chatGetInitialState = async () => bootstrap();
    chat.get().retryReconnect(c1);
    expect(chat.get().connectionIssue?.message).toBe(lost().message);
    await chat.advance(0);
    expect(chat.get().connectionIssue).toBeNull();
    expect(c1 in chat.get().subscribedConversations).toBe(true);
  });

  it("is tried again in a chat that was given up and has been opened since", async () => {
    const chat = await losingChat();
    chat.get().handleConnectionIssue(lost());
    await chat.advance(200_000);
    expect(chat.nextWait()).toBeNull();
    chat.bridge.chatGetInitialState = async () => bootstrap();
    await chat.get().openConversation(c1, "main-chat");
    chat.get().handleConnectionIssue(lost());
    expect(chat.nextWait()).toBe(1000);
  });

  it("is tried again when the HQ says, at once too", async () => {
    const chat = await losingChat();
    chat.get().handleConnectionIssue(lost({ retryAfterMs: 2500 }));
    expect(chat.nextWait()).toBe(2500);
    chat.get().handleConnectionIssue(lost());
    expect(chat.nextWait()).toBe(2500);
    chat.get().handleConnectionIssue(lost({ retryAfterMs: 0 }));
    expect(chat.nextWait()).toBe(0);
  });

  it.each([
    ["unauthorized", {}, "HQ authorization failed. Reconnect this HQ to continue."],
    ["invalid", { retryable: false }, "HQ: invalid"],
  ])("isn't tried again after %s", async (code, more, message) => {
    const chat = await losingChat();
    chat.bridge.chatGetInitialState = () => Promise.reject(apiError(code, more));
    chat.get().handleConnectionIssue(lost());
    await chat.advance(1000);
    expect(chat.get().connectionIssue).toMatchObject({ message, retryable: false });
    expect(chat.nextWait()).toBeNull();
  });

  it("is left to the HQ's return while that is away", async () => {
    const chat = chatHarness();
    await chat.openChat();
    const { chatGetInitialState, chatListConversations } = chat.bridge;
    chat.bridge.chatGetInitialState = () => Promise.reject(apiError("gateway_offline"));
    chat.bridge.chatListConversations = async () => ({
      ...listOf([summary({ offline: true })]),
      gatewayOnline: false,
    });
    chat.get().handleConnectionIssue(lost());
    const said = new Set<string | undefined>();
    chat.store.subscribe(({ connectionIssue }) => said.add(connectionIssue?.message));
    await chat.advance(200_000);
    expect([...said]).toEqual([lost().message, undefined]);

    Object.assign(chat.bridge, { chatGetInitialState, chatListConversations });
    await chat.advance(30_000);
    expect(c1 in chat.get().subscribedConversations).toBe(true);
  });

  it("is of no account once the chat turns out to be archived", async () => {
    const chat = await losingChat();
    chat.get().handleConnectionIssue(lost());
    const archived = summary({ status: "archived" });
    chat.bridge.chatGetInitialState = async () => bootstrap({}, archived);
    await chat.advance(1000);
    expect(chat.get().connectionIssue).toBeNull();
  });

  it("is forgotten when the conversation is closed", async () => {
    const chat = await losingChat();
    chat.get().handleConnectionIssue(lost());
    await chat.get().closeConversation(c1, "main-chat");
    expect(chat.nextWait()).toBeNull();
  });
});

describe("older messages", () => {
  const page = { items: storedRun("r0", 1), nextCursor: null };
  const opened = () => {
    const chat = chatHarness({ chatGetOlderMessages: async () => page });
    chat.hq.bootstrap = bootstrap({ messages: storedRun("r1", 3), nextCursor: "older" });
    return chat;
  };
  const ids = (chat: ReturnType<typeof chatHarness>) => [
    ...(chat.get().projections[c1]?.messages.keys() ?? []),
  ];

  it("are kept when the conversation is read again, unless others are missing between", async () => {
    const chat = opened();
    await chat.openChat();
    await expect(chat.get().loadOlderMessages(c1)).resolves.toBe("loaded");
    expect(ids(chat)).toHaveLength(4);

    const changed = () =>
      chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    const loseLink = async () => {
      chat.get().handleConnectionIssue(lost());
      await chat.advance(1000);
      expect(c1 in chat.get().subscribedConversations).toBe(true);
    };
    for (const readAgain of [changed, loseLink]) {
      await readAgain();
      expect(ids(chat)).toHaveLength(4);
      expect(chat.get().projections[c1]?.nextCursor).toBeNull();
    }
    for (const [readAgain, run] of [
      [changed, "r9"],
      [loseLink, "r99"],
    ] as const) {
      chat.hq.bootstrap = bootstrap({ messages: storedRun(run, 90), nextCursor: "gap" });
      await readAgain();
      expect(ids(chat)).toEqual([`${run}-user`, `${run}-reply`]);
      expect(chat.get().projections[c1]?.nextCursor).toBe("gap");
    }
  });

  it.each([
    [
      "superseded",
      (chat: ReturnType<typeof chatHarness>) =>
        chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) }),
    ],
    [
      "stale",
      (chat: ReturnType<typeof chatHarness>) => chat.get().closeConversation(c1, "main-chat"),
    ],
  ])("are dropped as %s when the conversation moved on", async (answer, moveOn) => {
    const chat = opened();
    await chat.openChat();
    const read = Promise.withResolvers<typeof page>();
    chat.bridge.chatGetOlderMessages = () => read.promise;
    const loaded = chat.get().loadOlderMessages(c1);
    await moveOn(chat);
    read.resolve(page);
    await expect(loaded).resolves.toBe(answer);
    expect(ids(chat)).toHaveLength(2);
  });
});
