import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { c1 } from "./testing/fixtures.ts";
import { useChatStore } from "./use-chat-store.ts";
import "./last-chats.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [0, ["gateway:c1"]],
  [1000, []],
])(
  "what came while the user was on another screen is read once its chat was on show for %i ms",
  (ms, unread) => {
    const { setState, getState } = useChatStore;
    const mainChatSelectionGeneration = getState().mainChatSelectionGeneration + 1;
    const unreadConversations = new Set(["gateway:c1"]);
    setState({ selectedConversationRef: c1, mainChatSurfaceActive: false, unreadConversations });
    setState({ mainChatSurfaceActive: true });
    vi.advanceTimersByTime(ms);
    setState({ selectedConversationRef: { ...c1, id: "c2" }, mainChatSelectionGeneration });
    vi.advanceTimersByTime(1000);
    expect([...getState().unreadConversations]).toEqual(unread);
    setState({ mainChatSurfaceActive: false });
  },
);
