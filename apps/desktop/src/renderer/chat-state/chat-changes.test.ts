// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { whileSeen } from "../asking/while-seen.ts";
import { onChatChanges } from "./chat-changes.ts";
import { summary } from "./testing/fixtures.ts";
import { useChatStore } from "./use-chat-store.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function see(isSeen: boolean): void {
  vi.spyOn(document, "hidden", "get").mockReturnValue(!isSeen);
  document.dispatchEvent(new Event("visibilitychange"));
}

test("a hidden page rests, and hears on its return what it missed, once", () => {
  const heard: unknown[] = [];
  const polls = vi.fn();
  const ends = [onChatChanges((changes) => heard.push(changes)), whileSeen(polls, 1000)];
  const list = (...updatedAt: string[]) =>
    useChatStore.setState({
      conversations: updatedAt.map((at, index) => summary({ id: `c${index}`, updatedAt: at })),
    });
  list("1", "1");
  expect(heard).toHaveLength(1);

  see(false);
  vi.advanceTimersByTime(5000);
  list("2", "1");
  list("3", "1");
  expect([heard.length, polls.mock.calls.length]).toEqual([1, 0]);

  see(true);
  see(true);
  expect(polls).toHaveBeenCalledOnce();
  expect(heard.slice(1)).toMatchObject([
    [{ before: { id: "c0", updatedAt: "1" }, now: { id: "c0", updatedAt: "3" } }],
  ]);
  for (const end of ends) end();
});

test("a page that is first seen later still hears which list was the first one", () => {
  useChatStore.setState(useChatStore.getInitialState());
  const heard = vi.fn();
  const end = onChatChanges(heard);
  see(false);
  useChatStore.setState({ conversations: [summary()], conversationListGeneration: 1 });
  see(true);
  expect(heard).toHaveBeenCalledExactlyOnceWith([{ before: undefined, now: summary() }], true);
  end();
});
