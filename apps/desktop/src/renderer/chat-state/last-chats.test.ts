import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { c1, summary } from "./testing/fixtures.ts";
import { useChatStore } from "./use-chat-store.ts";
import "./last-chats.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [0, ["gateway:c1"]],
  [1000, []],
])(
  "a run that ended after its chat was left is unread, if that was on show for %i ms since",
  (ms, unread) => {
    const { setState, getState } = useChatStore;
    const show = (mainChatSurfaceActive: boolean) => setState({ mainChatSurfaceActive });
    setState({
      conversations: [summary()],
      selectedConversationRef: c1,
      unreadConversations: new Set(),
    });
    show(true);
    vi.advanceTimersByTime(1000);
    show(false);
    setState({ conversations: [summary({ lastSeq: 9 })] });
    show(true);
    vi.advanceTimersByTime(ms);
    setState({ selectedConversationRef: { ...c1, id: "c2" }, mainChatSelectionGeneration: 9 });
    expect([...getState().unreadConversations]).toEqual(unread);
    show(false);
  },
);
