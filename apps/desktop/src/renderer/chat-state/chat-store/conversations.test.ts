import { describe, expect, it } from "vitest";
import type { ConversationBootstrap, ConversationSummary } from "../../../shared/conversations.ts";
import { draftKey, keepDraft } from "../../drafts/drafts.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { draftOwner, refOf } from "../conversation-keys.ts";
import {
  accepted,
  bootstrap,
  c1,
  done,
  inputFrame,
  listOf,
  pendingInput,
  storedRun,
  summary,
} from "../testing/fixtures.ts";
import type { ChatState } from "./state.ts";
import { mergeConversations, mirrorProjectionSummary, reconcileFirstPage } from "./summaries.ts";
import { apiError, chatHarness, settle } from "./testing/harness.ts";

type Harness = ReturnType<typeof chatHarness>;

const c2 = "c2";
const row = (id: string, changes: Partial<ConversationSummary> = {}) => summary({ id, ...changes });
const ids = (rows: readonly ConversationSummary[]) => rows.map(({ id }) => id);

describe("the list", () => {
  it("shows running chats first, then the latest change", () => {
    const rows = [
      row("a", { updatedAt: "2026-01-01" }),
      row("b", { updatedAt: "2026-01-03" }),
      row("c", { updatedAt: "2026-01-03" }),
      row("d", { updatedAt: "2026-01-01", status: "running" }),
    ];
    expect(ids(mergeConversations([], rows))).toEqual(["d", "c", "b", "a"]);
  });

  it("keeps the newer copy, and of two equally new ones the one just read", () => {
    const held = [row("a", { revision: 3, title: "held" })];
    const read = (revision: number) => [row("a", { revision, title: "read" })];
    expect(mergeConversations(held, read(3))[0]?.title).toBe("read");
    expect(mergeConversations(held, read(2))[0]?.title).toBe("held");
    expect(reconcileFirstPage([...held, row("gone")], read(2))).toEqual(held);
  });

  it("follows the frames of a run, but not those from before its end", () => {
    const held = [row("a", { revision: 5 })];
    const run = (revision: number) =>
      ({ id: "a", status: "running", activeTurnId: "r1", revision }) as const;
    expect(mirrorProjectionSummary(held, run(4))).toBe(held);
    expect(mirrorProjectionSummary(held, run(6))).toMatchObject([run(6)]);
    // Or a chat that is left right after its end would count as unread.
    const ended = { id: "a", status: "idle", activeTurnId: null, revision: 5, lastSeq: 9 } as const;
    expect(mirrorProjectionSummary(held, ended)).toMatchObject([ended]);
  });

  it("changes only now and then while it finds the chats of hundreds of tabs, though one can't be read", async () => {
    const chat = chatHarness();
    const tabs = Array.from({ length: 300 }, (_, at) => `tab-${at}`);
    chat.store.setState({ openTabKeys: tabs.map((id) => id) });
    chat.bridge.chatGetConversation = async ({ id }) => {
      if (id === "tab-7") throw apiError("internal_error");
      return row(id);
    };
    let changes = 0;
    chat.store.subscribe((now, before) => {
      if (now.conversations !== before.conversations) changes += 1;
    });
    await chat.get().loadConversations();
    await settle();
    expect(chat.get().conversations).toHaveLength(300);
    expect(changes).toBeLessThan(10);
  });

  it("changes only now and then while an HQ that is back tells of hundreds of tabs", async () => {
    const tabs = Array.from({ length: 300 }, (_, at) =>
      row(`tab-${at}`, { updatedAt: "2025-01-01" }),
    );
    const chat = chatHarness({
      chatListConversations: async () => listOf([row("c1")], "more"),
      chatGetConversation: async ({ id }) => row(id, { updatedAt: "2025-01-01", revision: 2 }),
    });
    chat.store.setState({
      conversations: tabs,
      openTabKeys: tabs.map(({ id }) => id),
    });
    let changes = 0;
    chat.store.subscribe((now, before) => {
      if (now.conversations !== before.conversations) changes += 1;
    });
    await chat.get().loadConversations();
    await settle();
    expect(chat.get().conversations.filter(({ revision }) => revision === 2)).toHaveLength(300);
    expect(changes).toBeLessThan(10);
  });

  it("drops a first page that a newer one has overtaken, and its failure", async () => {
    const pages = [Promise.withResolvers<never>(), Promise.withResolvers<never>()] as const;
    let reads = 0;
    const chat = chatHarness({ chatListConversations: () => pages[reads++ % 2]?.promise as never });
    const older = chat.get().loadConversations();
    const newer = chat.get().loadConversations();
    pages[1].resolve(listOf([row("new")], "more") as never);
    await newer;
    pages[0].reject(new Error("Late"));
    await older;
    expect(ids(chat.get().conversations)).toEqual(["new"]);
    expect(chat.get().conversationListGeneration).toBe(1);
  });

  it("keeps a chat that is open though the first page doesn't reach it", async () => {
    const [first, old] = [row("c1"), row("c2", { updatedAt: "2025-01-01" })];
    let reads = 0;
    const chat = chatHarness({
      chatListConversations: async (cursor) =>
        cursor
          ? listOf([old, row("c3")])
          : listOf([{ ...first, updatedAt: `2026-02-0${++reads}` }], "more"),
      chatGetConversation: async () => {
        chat.bridge.chatGetConversation = async () => ({ ...old, title: "Renamed", revision: 2 });
        throw apiError("unavailable");
      },
    });
    await chat.openChat();
    await chat.get().loadMoreConversations();
    await chat.get().selectConversation(c2);
    await chat.get().loadConversations();
    await settle();
    await chat.advance(1000);
    expect(chat.get().conversations.map(({ title }) => title)).toEqual([first.title, "Renamed"]);
  });

  it("finds the chat of a tab beyond the first page, at a second try too", async () => {
    const chat = chatHarness();
    chat.store.setState({ openTabKeys: ["c2"] });
    chat.bridge.chatGetConversation = async () => {
      chat.bridge.chatGetConversation = async () => row("c2");
      throw apiError("unavailable");
    };
    await chat.get().loadConversations();
    await settle();
    await chat.advance(1000);
    expect(ids(chat.get().conversations)).toEqual(["c2", "c1"]);
  });

  it("asks once for the tabs beyond the first page, not with every reading of the list", async () => {
    const chat = chatHarness({
      chatListConversations: async () => listOf([row("c1")], "more"),
      chatGetConversation: async ({ id }) => row(id, { updatedAt: "2025-01-01" }),
    });
    chat.store.setState({ openTabKeys: ["c1", "c2", "c3"] });
    for (let reading = 0; reading < 3; reading += 1) {
      await chat.get().loadConversations();
      await settle();
    }
    expect(chat.callsOf("chatGetConversation")).toHaveLength(2);
    expect(ids(chat.get().conversations)).toEqual(["c1", "c3", "c2"]);
  });

  it("knows better than a first page what happened while that was read", async () => {
    const chat = chatHarness();
    const tell = (type: "changed" | "deleted", id: string) =>
      chat.get().invalidateConversation({ type, conversation: { id, origin: "gateway" } });
    chat.hq.conversations = [row("c1"), row("deleted"), row("older")];
    await chat.get().loadConversations();

    const page = Promise.withResolvers<ReturnType<typeof listOf>>();
    chat.bridge.chatListConversations = () => page.promise;
    const read = chat.get().loadConversations();
    const updatedAt = "2026-02-01T00:00:00.000Z";
    chat.hq.conversations = [row("c1"), row("older", { revision: 2, updatedAt }), row("new")];
    await Promise.all([
      tell("changed", "older"),
      tell("changed", "new"),
      tell("deleted", "deleted"),
    ]);
    page.resolve(listOf([row("c1"), row("deleted")], "later"));
    await read;
    expect(ids(chat.get().conversations)).toEqual(["older", "new", "c1"]);
  });

  it("keeps the later pages while the first one still leads to them", async () => {
    const chat = chatHarness();
    const dated = (id: string, day: number) => row(id, { updatedAt: `2026-01-0${day}` });
    const pages = { first: [dated("e", 5), dated("d", 4)], later: [dated("c", 3)] };
    chat.bridge.chatListConversations = async (cursor) =>
      cursor ? listOf(pages.later, "oldest") : listOf(pages.first, "later");
    const list = () => [ids(chat.get().conversations).join(""), chat.get().nextConversationCursor];
    // Whoever asks for older chats while the list is read gets them after it.
    await Promise.all([chat.get().loadConversations(), chat.get().loadMoreConversations()]);
    pages.first = [dated("f", 6), dated("e", 5)];
    await chat.get().loadConversations();
    expect(list()).toEqual(["fedc", "oldest"]);
    pages.first = [dated("i", 9), dated("h", 8)];
    await chat.get().loadConversations();
    expect(list()).toEqual(["ih", "later"]);
    await Promise.all([chat.get().loadMoreConversations(), chat.get().loadConversations()]);
    expect(list()).toEqual(["ihc", "oldest"]);
  });

  it("is read again after a failure, also when older chats came meanwhile", async () => {
    const chat = chatHarness({ chatListConversations: async () => listOf([row("c1")], "more") });
    await chat.get().loadConversations();
    chat.bridge.chatListConversations = async (cursor) => {
      if (!cursor) throw apiError("unavailable");
      return listOf([row("c2")]);
    };
    await expect(chat.get().loadConversations()).rejects.toThrow();
    await chat.get().loadMoreConversations();
    chat.bridge.chatListConversations = async () => listOf([row("new")]);
    await chat.advance(1000);
    expect(ids(chat.get().conversations)).toEqual(["new"]);
  });

  it("doesn't end where the cache does", async () => {
    const chat = chatHarness({
      chatListConversations: async (cursor) =>
        cursor ? { ...listOf([]), gatewayOnline: false } : listOf([row("c1")], "more"),
    });
    await chat.get().loadConversations();
    await chat.get().loadMoreConversations();
    expect(chat.get()).toMatchObject({ nextConversationCursor: "more", gatewayOnline: false });
  });

  describe("of an agent on show", () => {
    const day = (number: number) => `2026-01-${10 + number}`;
    const of = (agentId: string, id: string, number: number, changes = {}) =>
      row(id, { agentId, updatedAt: day(number), lastSeq: 4, ...changes });
    const put = { status: "archived" } as const;
    const everything = { id: "*", origin: "gateway" } as const;

    /** An HQ of whose chats a page holds two, and an agent that fills the first one. */
    async function followed(state: Partial<ChatState> = {}) {
      const chat = chatHarness({
        async chatListConversations(cursor, agentId) {
          const all = chat.hq.conversations.filter((one) => !agentId || one.agentId === agentId);
          const from = Number(cursor ?? 0);
          return listOf(all.slice(from, from + 2), from + 2 < all.length ? `${from + 2}` : null);
        },
      });
      chat.hq.conversations = [
        of("busy", "b2", 9),
        of("busy", "b1", 8),
        of("a1", "put-2", 7, put),
        of("a1", "put-1", 6, put),
        of("a1", "new", 5),
        of("a1", "older", 4),
        of("a1", "oldest", 3),
      ];
      chat.store.setState(state);
      await chat.get().loadConversations();
      const end = chat.get().followChatsOf("a1");
      await settle();
      const own = () =>
        ids(chat.get().conversations.filter(({ agentId }) => agentId === "a1")).join(" ");
      return { chat, end, own };
    }

    it("holds its newest chats though others fill the first page, and goes on to its older ones", async () => {
      const { chat, own } = await followed();
      expect(own()).toBe("put-2 put-1 new older");
      await chat.get().loadOlderChatsOf("a1");
      expect(own()).toBe("put-2 put-1 new older oldest");
      expect(chat.get().agentCursors.a1).toBeNull();
    });

    it("keeps what the whole list has brought, and goes on behind that", async () => {
      const { chat } = await followed();
      chat.hq.conversations = Array.from({ length: 9 }, (_, at) => of("late", `l${at}`, 9 - at));
      await chat.get().loadConversations();
      for (const _ of ["second", "third"]) await chat.get().loadMoreConversations();
      chat.get().followChatsOf("late");
      await settle();
      expect(chat.get().conversations).toHaveLength(6);
      await chat.get().loadOlderChatsOf("late");
      expect(chat.get().conversations).toHaveLength(8);
    });

    it("doesn't read the whole list unasked where every chat was put away", async () => {
      const { chat } = await followed();
      const kept = Array.from({ length: 20 }, (_, at) => of("tidy", `t${at}`, 9 - at / 10, put));
      chat.hq.conversations = [...kept, of("tidy", "oldest", 1)];
      const own = () => chat.get().conversations.filter(({ agentId }) => agentId === "tidy");
      chat.get().followChatsOf("tidy");
      await settle();
      expect(own()).toHaveLength(6);
      await chat.get().loadOlderChatsOf("tidy");
      expect(ids(own())).toContain("oldest");
    });

    it("shows which of them have brought news while the page was closed, and stays read", async () => {
      const { chat } = await followed({ heardUntil: day(4) });
      const unread = () => ["new", "older"].filter((id) => chat.get().unreadConversations.has(id));
      expect(unread()).toEqual(["new"]);
      await chat.get().selectConversation("new");
      await chat.get().selectConversation("older");
      chat.get().closeTab("new");
      await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
      await settle();
      expect(unread()).toEqual([]);
    });

    it("loses what was deleted while no news came, and keeps the rest until it is read again", async () => {
      const { chat, end, own } = await followed();
      await chat.get().loadConversations();
      expect(chat.callsOf("chatListConversations")).toHaveLength(4);
      chat.hq.conversations = chat.hq.conversations.filter(({ id }) => id !== "new");
      const rows: string[] = [];
      chat.store.subscribe(() => rows.push(own()));
      await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
      await settle();
      expect(new Set(rows)).toEqual(new Set(["put-2 put-1 new older", "put-2 put-1 older oldest"]));

      end();
      await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
      expect(own()).toBe("");
    });

    it("asks for the one on show where the agent's whole list lacks it", async () => {
      const { chat } = await followed();
      chat.hq.conversations.push(of("late", "gone", 0));
      chat.get().followChatsOf("late");
      await settle();
      await chat.get().selectConversation("gone");
      chat.hq.conversations.pop();
      await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
      await settle();
      expect(chat.callsOf("chatGetConversation")).toEqual([["chatGetConversation", refOf("gone")]]);
    });

    it("keeps what older pages of the whole list bring while it is read anew", async () => {
      const { chat, own } = await followed();
      await chat.get().loadOlderChatsOf("a1");
      const list = chat.bridge.chatListConversations;
      const isMoreRead = Promise.withResolvers<void>();
      chat.bridge.chatListConversations = async (cursor, agentId) => {
        if (agentId) await isMoreRead.promise;
        return (list as NonNullable<typeof list>)(cursor, agentId);
      };
      await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
      while (chat.get().nextConversationCursor !== null) await chat.get().loadMoreConversations();
      isMoreRead.resolve();
      await settle();
      expect(own()).toBe("put-2 put-1 new older oldest");
    });

    it.each([
      ["a failure", () => Promise.reject(apiError("unavailable"))],
      ["an answer from the cache", async () => ({ ...listOf([]), gatewayOnline: false })],
    ])("is read again after %s, and can be asked for", async (_, answer) => {
      const { chat } = await followed();
      const list = chat.bridge.chatListConversations;
      chat.bridge.chatListConversations = () => {
        chat.bridge.chatListConversations = list as never;
        return answer();
      };
      chat.get().followChatsOf("busy");
      await settle();
      expect(chat.get().agentCursors.busy).toBe("");
      await chat.advance(1000);
      expect(chat.get().agentCursors.busy).toBeNull();
    });

    it("costs no more than its pages while others are read as well", async () => {
      const { chat } = await followed();
      for (let at = 0; at < 9; at += 1) {
        chat.hq.conversations.push(of(`b${at}`, `own-${at}`, 0));
        chat.get().followChatsOf(`b${at}`);
      }
      await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
      await settle();
      expect(ids(chat.get().conversations)).toContain("own-8");
      expect(chat.callsOf("chatGetConversation")).toEqual([]);
    });
  });

  it("marks none of the chats that it finds once an HQ that was away at first is there", async () => {
    const chat = chatHarness();
    chat.bridge.chatListConversations = async () => ({ ...listOf([]), gatewayOnline: false });
    await chat.get().loadConversations();
    chat.bridge.chatListConversations = async () => listOf([row("c1", { lastSeq: 4 })]);
    await chat.get().loadConversations();
    expect([...chat.get().unreadConversations]).toEqual([]);
  });

  it("marks a run that ended out of sight as unread, until its chat is selected", async () => {
    const chat = chatHarness();
    chat.hq.conversations = [row("c1"), row("c2", { status: "running", activeTurnId: "r1" })];
    await chat.openChat();
    chat.hq.conversations = [row("c1"), row("c2", { revision: 2 })];
    await chat.get().loadConversations();
    expect([...chat.get().unreadConversations]).toEqual(["c2"]);
    await chat.get().selectConversation(c2);
    expect([...chat.get().unreadConversations]).toEqual([]);
  });

  it.each([
    [0, ["c1"]],
    [1000, []],
  ])(
    "reads what came while the user was on another screen once its chat was on show for %i ms",
    async (ms, unread) => {
      const chat = chatHarness();
      chat.hq.conversations = [row("c1"), row("c2")];
      chat.store.setState({ selectedKey: c1, unreadConversations: new Set(["c1"]) });
      chat.get().retainMainChatSurface();
      await chat.advance(ms);
      await chat.get().selectConversation(c2);
      await chat.advance(1000);
      expect([...chat.get().unreadConversations]).toEqual(unread);
    },
  );

  it("takes a chat for read in which the user writes, though a closed tab has brought it up", async () => {
    const chat = chatHarness();
    await chat.openChat();
    chat.store.setState({ unreadConversations: new Set(["c1", "c2"]) });
    await chat.get().sendMessage(c1, { text: "Thanks" });
    expect([...chat.get().unreadConversations]).toEqual(["c2"]);
  });

  it("marks what ended while the page slept or was closed, but no routine without news", async () => {
    const chat = chatHarness();
    const at = (hour: number) => `2026-01-05T${hour + 10}:00:00.000Z`;
    chat.store.setState({ heardUntil: at(1), openTabKeys: ["gone", "c2"] });
    const quiet = { lastSeq: 9, lastMessagePreview: "No update." };
    chat.hq.conversations = [
      row("old", { lastSeq: 9, updatedAt: at(1) }),
      row("renamed", { updatedAt: at(2) }),
      row("ended", { lastSeq: 9, updatedAt: at(2) }),
      row("quiet", { ...quiet, updatedAt: at(2) }),
    ];
    const said = (text: string, hour: number, status = "completed") => ({
      ...storedRun("r1", 1)[1],
      status,
      updatedAt: at(hour),
      content: {
        type: "assistant",
        events: [
          { type: "text_delta", text: "Let me look. " },
          { type: "response", content: text },
        ],
      },
    });
    const reads = (...messages: object[]) => {
      chat.hq.bootstrap = bootstrap({ messages: messages as never });
    };
    reads(said("Old news", 1), said("No update.", 2));
    await chat.get().loadConversations();
    await settle();
    expect([...chat.get().unreadConversations]).toEqual(["ended"]);
    expect(chat.get().openTabKeys).toEqual([]);

    chat.hq.conversations = [
      row("old", { lastSeq: 12, revision: 2, updatedAt: at(3) }),
      row("renamed", { revision: 2, updatedAt: at(3) }),
      row("quiet", { ...quiet, lastSeq: 20, revision: 2, updatedAt: at(5) }),
    ];
    reads(said("News", 3), said("No update.", 5));
    const read = chat.bridge.chatGetInitialState;
    chat.bridge.chatGetInitialState = async () => {
      chat.bridge.chatGetInitialState = read as never;
      throw apiError("unavailable");
    };
    await chat.get().loadConversations();
    await settle();
    await chat.advance(1000);
    expect([...chat.get().unreadConversations].sort()).toEqual(["ended", "old", "quiet"]);

    chat.hq.conversations = [row("failed", { ...quiet, updatedAt: at(6) })];
    reads(said("No update.", 6, "failed"));
    await chat.get().loadConversations();
    await settle();
    expect(chat.get().unreadConversations).toContain("failed");
  });

  it("marks what ended while the page was closed, though the HQ's clock was once ahead", async () => {
    const chat = chatHarness();
    const ahead = row("ahead", { lastSeq: 9, updatedAt: "2999-01-01T00:00:00.000Z" });
    chat.hq.conversations = [ahead, row("c1")];
    await chat.get().loadConversations();
    const { heardUntil } = chat.get();

    const later = chatHarness();
    later.store.setState({ heardUntil });
    const updatedAt = "2026-01-05T11:00:00.000Z";
    later.hq.conversations = [ahead, row("ended", { lastSeq: 9, updatedAt })];
    await later.get().loadConversations();
    expect([...later.get().unreadConversations]).toEqual(["ended"]);
  });

  it("tells nobody of a frame that changes nothing they see", async () => {
    const chat = chatHarness();
    await chat.openChat();
    await chat.get().applyFrame(accepted("r1", 1));
    const { conversations, unreadConversations } = chat.get();
    let changes = 0;
    chat.store.subscribe(() => changes++);
    await chat.get().applyFrame(accepted("r1", 1));
    expect(changes).toBe(0);
    expect(chat.get().conversations).toBe(conversations);
    expect(chat.get().unreadConversations).toBe(unreadConversations);
  });
});

describe("an HQ that can't be reached", () => {
  it("makes its chats read-only and is asked for until it is back", async () => {
    const chat = chatHarness();
    await chat.openChat();
    const list = chat.bridge.chatListConversations;
    chat.bridge.chatListConversations = () => Promise.reject(apiError("gateway_offline"));
    await expect(chat.get().loadConversations()).rejects.toThrow();
    expect(chat.get()).toMatchObject({
      gatewayOnline: false,
      conversations: [{ offline: true }],
    });
    await expect(chat.get().sendMessage(c1, { text: "Hello" })).rejects.toThrow("read-only");
    await expect(chat.get().createConversation("a1")).rejects.toThrow("HQ offline");

    for (const seconds of [1, 2, 4, 8, 16, 30, 30]) {
      expect(chat.nextWait()).toBe(seconds * 1000);
      await chat.advance(seconds * 1000);
    }
    chat.bridge.chatListConversations = list;
    await chat.advance(30_000);
    expect(chat.get()).toMatchObject({ gatewayOnline: true, listFailure: null });
    expect(chat.nextWait()).toBeNull();
  });

  it("makes the chat that was asked for just as it went, once it is back", async () => {
    const chat = chatHarness({
      chatCreateConversation: () => Promise.reject(apiError("gateway_offline")),
    });
    chat.hq.conversations = [row("c1", { lastSeq: 5 })];
    await chat.openChat();
    await expect(chat.get().createConversation("a1")).rejects.toThrow("gateway_offline");
    chat.bridge.chatCreateConversation = async () => row("new");
    await chat.advance(1000);
    expect(chat.get()).toMatchObject({ selectedKey: "new", comingChat: null });
  });

  it("takes no open chat from the user because the kept list doesn't reach it", async () => {
    const chat = chatHarness();
    await chat.openChat();
    const kept = row("c2", { offline: true });
    chat.bridge.chatListConversations = async () => ({ ...listOf([kept]), gatewayOnline: false });
    await chat.get().loadConversations();
    expect(ids(chat.get().conversations)).toEqual(["c2", "c1"]);
  });
});

describe("changes of a conversation", () => {
  it("uses an untouched chat that was begun here instead of a new one", async () => {
    const chat = chatHarness({ chatCreateConversation: async () => row("new", { revision: 1 }) });
    // Somebody may be writing in one that was begun elsewhere.
    chat.hq.conversations = [row("c1"), row("c2", { lastSeq: 5 })];
    await chat.get().loadConversations();
    for (const _ of ["first", "again"]) {
      await expect(chat.get().createConversation("a1")).resolves.toMatchObject({ id: "new" });
      expect(chat.get().selectedKey).toBe("new");
      await chat.get().selectConversation(c2);
      chat.get().closeTab("new");
    }
    expect(chat.callsOf("chatCreateConversation")).toHaveLength(1);
  });

  it("uses an untouched chat in which the user had begun to write before the last start", async () => {
    const chat = chatHarness();
    await chat.get().loadConversations();
    const words = draftKey(draftOwner(c1), "message");
    keepDraft(words, "Half a thought");
    await expect(chat.get().createConversation("a1")).resolves.toMatchObject({ id: c1 });
    keepDraft(words, undefined);
  });

  it.each(["on its way", "just answered"])(
    "doesn't take a chat for untouched whose first message is %s",
    async (state) => {
      const chat = chatHarness({ chatCreateConversation: async () => row("new") });
      await chat.openChat();
      chat.bridge.chatGetConversation = () => new Promise(() => {});
      const sent = chat.get().sendMessage(c1, { text: "Hello" });
      if (state === "just answered") {
        await sent;
        await chat.get().applyFrame(done("id-1", 2));
      }
      await expect(chat.get().createConversation("a1")).resolves.toMatchObject({ id: "new" });
      await sent.catch(() => {});
    },
  );

  it.each([
    ["deleted", (chat: Harness) => chat.get().deleteConversation(c1)],
    ["archived", (chat: Harness) => chat.get().archiveConversation(c1, "shortcut")],
  ])("doesn't use an untouched chat that is being %s", async (_, leave) => {
    const chat = chatHarness({
      chatCreateConversation: async () => row("new"),
      chatDeleteConversation: () => new Promise(() => {}),
      chatArchiveConversation: () => new Promise(() => {}),
    });
    await chat.get().loadConversations();
    void leave(chat);
    await expect(chat.get().createConversation("a1")).resolves.toMatchObject({ id: "new" });
  });

  it("begins one chat for two clicks", async () => {
    const chat = chatHarness({ chatCreateConversation: async () => row("new") });
    chat.hq.conversations = [];
    await chat.get().loadConversations();
    await Promise.all([1, 2].map(() => chat.get().createConversation("a1")));
    expect(chat.callsOf("chatCreateConversation")).toHaveLength(1);
    expect(chat.get().selectedKey).toBe("new");
  });

  it.each([
    ["closed", async (chat: Harness) => chat.get().closeTab("c1")],
    ["archived", (chat: Harness) => chat.get().archiveConversation(c1, "menu")],
    [
      "deleted elsewhere",
      (chat: Harness) =>
        chat.get().invalidateConversation({ type: "deleted", conversation: refOf(c1) }),
    ],
  ])("shows the new chat though the one before it is %s meanwhile", async (_, leave) => {
    const created = Promise.withResolvers<ConversationSummary>();
    const chat = chatHarness({
      chatCreateConversation: () => created.promise,
      chatArchiveConversation: async () => ({
        ok: true,
        conversation: row("c1", { status: "archived", revision: 2 }),
      }),
    });
    chat.hq.conversations = [row("c1", { lastSeq: 5 }), row("c2", { lastSeq: 5 })];
    await chat.openChat();
    const creating = chat.get().createConversation("a1");
    await settle();
    await leave(chat);
    created.resolve(row("new"));
    await creating;
    expect(chat.get().selectedKey).toBe("new");
    expect(chat.get().conversationOwnersByConversation).toEqual({ "new": ["main-chat"] });
  });

  it("leaves the selection alone when the user chose another chat meanwhile", async () => {
    const created = Promise.withResolvers<ConversationSummary>();
    const chat = chatHarness({ chatCreateConversation: () => created.promise });
    chat.hq.conversations = [row("c1", { lastSeq: 5 }), row("c2", { lastSeq: 5 })];
    await chat.get().loadConversations();
    const creating = chat.get().createConversation("a1");
    await chat.get().selectConversation(c2);
    created.resolve(row("new"));
    await creating;
    expect(chat.get().selectedKey).toEqual(c2);
    expect(ids(chat.get().conversations)).toContain("new");
  });

  it("adopts the HQ's copy after a conflict; only an effort is then sent again", async () => {
    const current = { ...row("c1"), revision: 7, title: "Theirs" };
    const conflict = apiError("revision_conflict", { details: { current } });
    const chat = chatHarness({
      chatRenameConversation: () => Promise.reject(conflict),
      chatSetConversationEffort: async (_, revision, effort) => {
        if (revision < 7) throw conflict;
        return { ...current, revision: 8, effort };
      },
    });
    await chat.openChat();
    await expect(chat.get().renameConversation(c1, "Mine")).rejects.toBe(conflict);
    expect(chat.get().conversations[0]).toMatchObject({ title: "Theirs", revision: 7 });
    expect(chat.get().projections.c1?.conversation.title).toBe("Theirs");

    chat.hq.conversations = [row("c1")];
    await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    await chat.get().setConversationEffort(c1, "high");
    expect(chat.get().conversations[0]).toMatchObject({ revision: 8, effort: "high" });
  });

  it("names a chat's revision as the change before has left it, however long that takes", async () => {
    const first = Promise.withResolvers<ConversationSummary>();
    const chat = chatHarness({
      chatRenameConversation: (_, revision, title) =>
        revision === 1 ? first.promise : Promise.resolve(row("c1", { revision: 3, title })),
      chatArchiveConversation: async () => ({
        ok: true,
        conversation: row("c1", { revision: 4, status: "archived" }),
      }),
      chatDeleteConversation: async () => {},
    });
    await chat.openChat();
    const changes = [
      chat.get().renameConversation(c1, "Plnas"),
      chat.get().renameConversation(c1, "Plans"),
      chat.get().archiveConversation(c1, "menu"),
      chat.get().deleteConversation(c1),
    ];
    await settle();
    first.resolve(row("c1", { revision: 2, title: "Plnas" }));
    await Promise.all(changes);
    expect(chat.callsOf("chatRenameConversation").map(([, , revision]) => revision)).toEqual([
      1, 2,
    ]);
    expect(chat.callsOf("chatDeleteConversation")).toEqual([
      ["chatDeleteConversation", refOf(c1), 4],
    ]);
  });

  it.each(["on show", "that was left"])(
    "knows the revision of a chat %s after a change of its queue, which no other news follow",
    async (where) => {
      const removed = pendingInput("next", { state: "removed" });
      const frame = inputFrame("input_removed", 1, removed);
      const chat = chatHarness({
        chatRemoveFollowUp: async () => frame,
        chatDeleteConversation: async () => {},
      });
      await chat.openChat();
      chat.hq.conversations = [row("c1", { revision: 2 })];
      const removal = chat.get().removeFollowUp(c1, "next", 1);
      if (where === "that was left") await chat.get().closeConversation(c1, "main-chat");
      await removal;
      await settle();
      await chat.get().deleteConversation(c1);
      expect(chat.callsOf("chatDeleteConversation")).toEqual([
        ["chatDeleteConversation", refOf(c1), 2],
      ]);
    },
  );

  it("selects the agent's latest other chat when the selected one is archived", async () => {
    const chat = chatHarness({
      chatArchiveConversation: async ({ id }) => ({
        ok: true,
        conversation: row(id, { status: "archived", revision: 2 }),
      }),
    });
    chat.hq.conversations = [
      row("c1"),
      row("old", { updatedAt: "2025-01-01" }),
      row("latest", { updatedAt: "2025-02-01" }),
      row("child", { updatedAt: "2025-03-01", kind: "subagent" }),
      row("other", { updatedAt: "2025-03-01", agentId: "a2" }),
    ];
    await chat.openChat();
    await expect(chat.get().archiveConversation(c1, "menu")).resolves.toBeNull();
    expect(chat.get().selectedKey).toBe("latest");
    expect(chat.get().openTabKeys).toEqual(["latest"]);
    expect(chat.tracked).toContainEqual(["chat_archived", { source: "menu" }]);

    chat.bridge.chatArchiveConversation = async () => ({
      ok: false,
      reason: "goal",
      message: "No",
    });
    await expect(chat.get().archiveConversation(c2, "menu")).resolves.toEqual({
      reason: "goal",
      sentence: "Pause or clear the goal first.",
    });
  });

  const restored = row("c1", { revision: 2 });
  it.each<[string, (chat: ReturnType<Harness["get"]>) => Promise<unknown>]>([
    ["the user", (chat) => chat.restoreConversation(c1, "bar")],
    [
      "its news",
      (chat) => chat.invalidateConversation({ type: "changed", conversation: refOf(c1) }),
    ],
    ["the list alone", (chat) => chat.loadConversations()],
  ])("subscribes again to an archived chat that %s shows as restored", async (_, tell) => {
    const chat = chatHarness({
      chatRestoreConversation: async () => ({ ok: true, conversation: restored }),
    });
    chat.hq.conversations = [row("c1", { status: "archived" })];
    await chat.openChat();
    expect(chat.get().subscribedConversations).toEqual({});
    chat.hq.conversations = [restored];
    await tell(chat.get());
    await settle();
    expect(Object.keys(chat.get().subscribedConversations)).toEqual(["c1"]);
  });

  it("shows the end of a chat that was archived elsewhere just as it was being opened", async () => {
    const chat = chatHarness({
      chatSubscribeConversation: async () => {
        throw apiError("validation_failed", { retryable: false });
      },
    });
    await expect(chat.openChat()).rejects.toThrow();
    expect(chat.get().connectionIssue).not.toBeNull();
    chat.hq.conversations = [row("c1", { status: "archived", revision: 2 })];
    chat.hq.bootstrap = bootstrap({ messages: storedRun("r1", 1) });
    await chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    expect(chat.get().projections.c1?.messages.size).toBe(2);
    expect(chat.get().connectionIssue).toBeNull();
  });

  it.each(["here", "elsewhere"])(
    "subscribes to a chat that was restored %s while it was still being opened",
    async (place) => {
      const read = Promise.withResolvers<ConversationBootstrap>();
      const chat = chatHarness({
        chatRestoreConversation: async () => ({ ok: true, conversation: restored }),
      });
      chat.hq.conversations = [row("c1", { status: "archived" })];
      const { chatGetInitialState } = chat.bridge;
      chat.bridge.chatGetInitialState = () => read.promise;
      const opened = chat.openChat();
      await settle();
      chat.hq.conversations = [restored];
      const told =
        place === "here"
          ? chat.get().restoreConversation(c1, "bar")
          : chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
      await settle();
      chat.bridge.chatGetInitialState = chatGetInitialState;
      read.resolve(bootstrap({}, { status: "archived" }));
      await Promise.all([opened, told]);
      expect(Object.keys(chat.get().subscribedConversations)).toEqual(["c1"]);
    },
  );
});

describe("a conversation that is gone", () => {
  it.each([
    [
      "deleted",
      (chat: Harness) =>
        chat.get().invalidateConversation({ type: "deleted", conversation: refOf(c2) }),
    ],
    [
      "missing at the HQ",
      (chat: Harness) =>
        chat.get().invalidateConversation({ type: "changed", conversation: refOf(c2) }),
    ],
  ])("gives its place to the next tab when it is %s", async (_, notice) => {
    const chat = chatHarness();
    chat.hq.conversations = [row("c1"), row("c2"), row("c3")];
    await chat.openChat();
    await chat.get().selectConversation("c3");
    chat.get().closeTab("c3");
    chat.store.setState({ openTabKeys: ["c1", c2, "c3"] });
    await chat.get().selectConversation(c2);
    chat.hq.conversations = [row("c1"), row("c3")];
    await notice(chat);
    await settle();
    expect(chat.get().selectedKey).toBe("c3");
    expect(chat.get().openTabKeys).toEqual(["c1", "c3"]);
    expect(chat.get().conversationOwnersByConversation).toEqual({ c3: ["main-chat"] });
    expect(chat.get().projections.c2).toBeUndefined();
  });

  it.each([
    ["not_found", "Conversation not found"],
    ["unavailable", "Could not open the chat. HQ: unavailable"],
  ])("isn't opened by a link, which says why: %s", async (code, selectionFailure) => {
    const chat = chatHarness({ chatGetConversation: () => Promise.reject(apiError(code)) });
    await chat.get().loadConversations();
    await chat
      .get()
      .selectConversation(c2)
      .catch(() => {});
    expect(chat.get()).toMatchObject({ selectedKey: null, selectionFailure });
  });

  it("isn't brought back by the late answer to a change", async () => {
    const answer = Promise.withResolvers<ConversationSummary>();
    const chat = chatHarness({ chatSetConversationEffort: () => answer.promise });
    await chat.openChat();
    const changed = chat.get().setConversationEffort(c1, "high");
    await settle();
    await chat.get().invalidateConversation({ type: "deleted", conversation: refOf(c1) });
    answer.resolve(row("c1", { revision: 2 }));
    await changed;
    expect(chat.get().conversations).toEqual([]);
  });
});

describe("news from the HQ", () => {
  it("reads the list and the open chats after a gap as after a reconnect", async () => {
    const chat = chatHarness();
    await chat.openChat();
    const reads = () => chat.callsOf("chatGetInitialState").length;
    const everything = { id: "*", origin: "gateway" } as const;
    const before = reads();
    await chat.get().invalidateConversation({ type: "resynced", conversation: everything });
    expect([reads(), chat.get().conversationListGeneration]).toEqual([before + 1, 2]);
    await chat.get().invalidateConversation({ type: "changed", conversation: everything });
    expect([reads(), chat.get().conversationListGeneration]).toEqual([before + 2, 3]);
    expect(chat.followed()).toBe(2);

    chat.bridge.chatListConversations = () => Promise.reject(new Error("HQ is starting."));
    const changed = chat
      .get()
      .invalidateConversation({ type: "changed", conversation: everything });
    await expect(changed).rejects.toThrow("HQ is starting.");
    expect(reads()).toBe(before + 3);
  });

  it.each([
    ["the page was loaded", false],
    ["its chat was opened", true],
  ])("reads a notice of a run that went on when %s", async (_, isAnnounced) => {
    const chat = chatHarness();
    const news = () =>
      chat.get().invalidateConversation({ type: "changed", conversation: refOf(c1) });
    chat.hq.conversations = [row("c1", { status: "running", activeTurnId: "r1" })];
    if (isAnnounced) await news();
    await chat.openChat();
    const reads = () => chat.callsOf("chatGetInitialState").length;
    const before = reads();
    await news();
    expect(reads()).toBe(before + 1);
  });

  it("asks again for a change that the HQ refused to tell", async () => {
    const chat = chatHarness();
    chat.hq.conversations = [row("c1"), row("c2", { status: "running", activeTurnId: "r1" })];
    await chat.openChat();
    const { chatGetConversation } = chat.bridge;
    chat.bridge.chatGetConversation = () => Promise.reject(new Error("500"));
    chat.hq.conversations = [row("c1"), row("c2", { revision: 2 })];
    const changed = chat.get().invalidateConversation({ type: "changed", conversation: refOf(c2) });
    await expect(changed).rejects.toThrow("500");
    chat.bridge.chatGetConversation = chatGetConversation;
    await chat.advance(1000);
    expect(chat.get().conversations.map(({ status }) => status)).toEqual(["idle", "idle"]);
    expect(chat.nextWait()).toBeNull();
  });

  it("asks again for a change that could not be read just before an earlier list ended the offline time", async () => {
    const chat = chatHarness();
    chat.hq.conversations = [row("c1")];
    await chat.openChat();
    const { chatGetConversation, chatListConversations } = chat.bridge;
    const late = Promise.withResolvers<ReturnType<typeof listOf>>();
    chat.bridge.chatListConversations = () => late.promise;
    const listed = chat.get().loadConversations();
    chat.bridge.chatGetConversation = () => Promise.reject(apiError("gateway_offline"));
    const changed = chat.get().invalidateConversation({ type: "changed", conversation: refOf(c2) });
    await expect(changed).rejects.toThrow("gateway_offline");
    late.resolve(listOf([row("c1")]));
    await listed;
    chat.hq.conversations = [row("c1"), row("c2")];
    Object.assign(chat.bridge, { chatGetConversation, chatListConversations });
    await chat.advance(1000);
    expect(ids(chat.get().conversations)).toEqual(["c2", "c1"]);
  });

  it("doesn't undo what the user selects while a change is being read", async () => {
    const read = Promise.withResolvers<ConversationSummary>();
    const chat = chatHarness();
    chat.hq.conversations = [row("c1"), row("c2")];
    await chat.openChat();
    chat.bridge.chatGetConversation = () => read.promise;
    const selecting = chat.get().selectConversation(c2);
    const invalidated = chat
      .get()
      .invalidateConversation({ type: "changed", conversation: refOf(c1) });
    await selecting;
    read.resolve(row("c1", { title: "Renamed", revision: 2 }));
    await invalidated;
    expect(chat.get().selectedKey).toEqual(c2);
    expect(chat.get().conversations.map(({ title }) => title)).toContain("Renamed");
  });
});

describe("refused stops and answers", () => {
  const refusal = (token: string, more = {}) => ({
    conversation: refOf(c1),
    commandId: "r1",
    kind: "answer" as const,
    localDispatchToken: token,
    ambiguousCorrelation: false,
    apiError: { code: "invalid" as const, error: "Too late", retryable: false },
    ...more,
  });
  async function askingChat() {
    const chat = chatHarness();
    await chat.openChat();
    await chat
      .get()
      .applyFrame(accepted("r1", 1))
      .catch(() => {});
    return chat;
  }
  const states = (chat: Harness) =>
    Object.values(chat.get().answerAttemptsByConversation.c1 ?? {}).map(({ state }) => state);

  it("marks the refused answer, or none where the HQ can't tell which", async () => {
    const chat = await askingChat();
    chat.get().answerQuestion(c1, "q1", "Yes");
    chat.get().answerQuestion(c1, "q2", "No");
    chat.get().handleCommandIssue(refusal("unknown", { ambiguousCorrelation: true }));
    expect(states(chat)).toEqual(["pending", "pending"]);
    chat.get().handleCommandIssue(refusal("id-1"));
    expect(states(chat)).toEqual(["rejected", "pending"]);
    expect(chat.get().commandIssuesByConversation.c1?.apiError.error).toBe("Too late");

    await chat.get().applyFrame(done("r1", 2));
    expect(states(chat)).toEqual(["rejected", "ended"]);
    expect(chat.get().pendingLegacyCommandsByConversation.c1).toEqual({});
    expect(chat.get().commandIssuesByConversation).toEqual({});
  });

  it("sends an answer that was given while the chat was still being opened", async () => {
    const read = Promise.withResolvers<ConversationBootstrap>();
    const chat = chatHarness({ chatGetInitialState: () => read.promise });
    const running = row("c1", { status: "running", activeTurnId: "r1" });
    chat.hq.conversations = [running];
    const opened = chat.openChat();
    await settle();
    chat.get().answerQuestion(c1, "q1", "Yes");
    const [user, reply] = storedRun("r1", 1);
    const events = [{ type: "question", id: "q1" }];
    const asking = {
      ...reply,
      status: "streaming",
      content: { type: "assistant", events },
    } as const;
    read.resolve(bootstrap({ messages: [user, asking] }, running));
    await opened;
    await settle();
    expect(chat.calls.at(-1)?.[0]).toBe("chatAnswerQuestion");
    expect(states(chat)).toEqual(["pending"]);
  });

  it("lets an answer be given again that was lost with the link, also with a notice below", async () => {
    const chat = chatHarness();
    const running = row("c1", { status: "running", activeTurnId: "r1" });
    chat.hq.conversations = [running];
    const [user, reply] = storedRun("r1", 1);
    const events = [{ type: "question", id: "q1", question: "Which?" }];
    const asking = {
      ...reply,
      status: "streaming",
      content: { type: "assistant", events },
    } as const;
    const content = { type: "notice", kind: "routine", text: "It is on" } as const;
    const notice = { ...reply, id: "n", turnId: "n", runId: "n", ordinal: 3, content };
    chat.hq.bootstrap = bootstrap({ messages: [user, asking, notice] });
    await chat.openChat();
    chat.get().answerQuestion(c1, "q1", "This");
    expect(states(chat)).toEqual(["pending"]);
    const conversation = { id: "*", origin: "gateway" } as const;
    await chat.get().invalidateConversation({ type: "changed", conversation });
    expect(states(chat)).toEqual(["rejected"]);

    // What is read of the chat may be from before the answer.
    chat.bridge.chatGetInitialState = async () => {
      chat.get().answerQuestion(c1, "q1", "This");
      return { ...chat.hq.bootstrap, conversation: running };
    };
    await chat.get().invalidateConversation({ type: "changed", conversation });
    expect(states(chat)).toEqual(["pending"]);
  });

  it("stops a reply whose chat is still being opened once that is done, and a step at once or never", async () => {
    const subscribed = Promise.withResolvers<void>();
    const chat = chatHarness({ chatSubscribeConversation: () => subscribed.promise });
    chat.hq.conversations = [row("c1", { status: "running", activeTurnId: "r1" })];
    const opened = chat.openChat();
    await settle();
    chat.get().cancelMessage(c1);
    expect(chat.callsOf("chatCancel")).toEqual([]);
    expect(chat.get().cancelStep(c1)).toBe(false);
    subscribed.resolve();
    await opened;
    await settle();
    expect(chat.callsOf("chatCancelStep")).toEqual([]);
    expect(chat.callsOf("chatCancel")).toEqual([["chatCancel", refOf(c1), "r1", "id-1"]]);
  });

  it("tells whoever has left for the office that his stop or answer failed", async () => {
    const chat = await askingChat();
    chat.get().cancelMessage(c1);
    await chat.get().openConversation(c1, "office");
    chat.get().retainMainChatSurface()();
    const told = () => useUndoToastStore.getState().toast?.message;
    chat.get().handleCommandIssue(refusal("id-1", { kind: "cancel", commandId: "earlier" }));
    expect(told()).toBeUndefined();
    chat.get().handleCommandIssue(refusal("id-1", { kind: "cancel" }));
    expect(told()).toMatch(/^Stopping the reply in “.*”: Too late$/);
    chat.get().handleCommandIssue(refusal("id-1"));
    expect(told()).toMatch(/^Your answer in “.*”: Too late$/);
  });

  it("ignores a refusal about a run that is over", async () => {
    const chat = await askingChat();
    chat.get().cancelMessage(c1);
    expect(chat.callsOf("chatCancel")).toEqual([["chatCancel", refOf(c1), "r1", "id-1"]]);
    await chat.get().applyFrame(done("r1", 2, "cancelled"));
    chat.get().handleCommandIssue(refusal("id-1", { kind: "cancel" }));
    expect(chat.get().commandIssuesByConversation).toEqual({});
  });
});

it("queues a message where no reply runs, and says how it may be delivered", async () => {
  const chat = chatHarness({
    chatEnqueueInput: () =>
      Promise.reject(apiError("delivery_choice_required", { details: { suggested: "steer" } })),
  });
  chat.hq.bootstrap = bootstrap();
  await chat.openChat();
  const enqueue = (activeTurnId: string | null) => {
    const command = { behavior: "auto", commandId: "x", inputId: "x", activeTurnId } as const;
    return chat.get().enqueueInput(c1, { ...command, text: "x", images: [] });
  };
  await expect(enqueue(null)).rejects.toThrow();
  await chat
    .get()
    .applyFrame(accepted("r1", 1))
    .catch(() => {});
  await expect(enqueue("r1")).rejects.toMatchObject({
    apiError: { details: { suggested: "steer" } },
  });
  expect(chat.callsOf("chatEnqueueInput").map(([, , request]) => request)).toMatchObject([
    { behavior: "followUp" },
    { behavior: "auto", expectedActiveTurnId: "r1" },
  ]);
});
