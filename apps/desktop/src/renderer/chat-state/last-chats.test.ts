import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { draftKey, keepDraft } from "../drafts/drafts.ts";
import { bringBackChats } from "./last-chats.ts";
import { c1 } from "./testing/fixtures.ts";
import { useChatStore } from "./use-chat-store.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [0, ["c1"]],
  [1000, []],
])(
  "what came while the user was on another screen is read once its chat was on show for %i ms",
  (ms, unread) => {
    const { setState, getState } = useChatStore;
    const mainChatSelectionGeneration = getState().mainChatSelectionGeneration + 1;
    const unreadConversations = new Set(["c1"]);
    setState({ selectedKey: c1, mainChatSurfaceActive: false, unreadConversations });
    setState({ mainChatSurfaceActive: true });
    vi.advanceTimersByTime(ms);
    setState({ selectedKey: "c2", mainChatSelectionGeneration });
    vi.advanceTimersByTime(1000);
    expect([...getState().unreadConversations]).toEqual(unread);
    setState({ mainChatSurfaceActive: false });
  },
);

test("the chats of an older version, which named them otherwise, are brought back", () => {
  const left = { tabs: ["gateway:c1"], chats: [], selected: "gateway:c1", unread: ["gateway:c2"] };
  keepDraft(draftKey("hq", "chats"), { ...left, heardUntil: "2026-01-01" });
  bringBackChats();
  const { openTabKeys, selectedKey, unreadConversations } = useChatStore.getState();
  expect([openTabKeys, selectedKey, [...unreadConversations]]).toEqual([["c1"], "c1", ["c2"]]);
});
