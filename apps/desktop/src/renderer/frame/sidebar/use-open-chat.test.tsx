// @vitest-environment happy-dom
import { act, cleanup, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { summary } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { openChat } from "../../testing/open-chat.tsx";
import { after } from "../../testing/open-window.tsx";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("a new chat is shown though its click came while the chat screen was being left", async () => {
  const { history } = await openChat({
    chatCreateConversation: () =>
      new Promise((resolve) => setTimeout(resolve, 50, summary({ id: "new", title: "New" }))),
  });
  act(() => screen.getByRole("button", { name: "Ada" }).focus());
  act(() => {
    history.push("/account");
    screen.getByRole("button", { name: "New chat with Ada" }).click();
  });
  await after(100);
  expect(history.location.pathname).toBe("/chat");
  expect(useChatStore.getState().selectedKey).toBe("new");
});
