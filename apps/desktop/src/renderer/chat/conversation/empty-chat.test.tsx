// @vitest-environment happy-dom
import { render, screen } from "@testing-library/react";
import { onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import { listOf, summary } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { after } from "../../testing/open-window.tsx";
import { EmptyChatState } from "./empty-chat.tsx";

test("recent chats are found behind those that were put away, also once an HQ that was away is back", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const put = summary({ id: "put", status: "archived", updatedAt: "2026-01-02" });
  const old = summary({ id: "old", title: "Hello Ada", updatedAt: "2026-01-01", lastSeq: 3 });
  let isAway = true;
  installFakeBridge({
    async chatListConversations(cursor) {
      if (!cursor) return listOf([put], "more");
      return isAway ? { ...listOf([]), gatewayOnline: false } : listOf([old]);
    },
  });
  render(<EmptyChatState agents={[{ id: "a1", name: "Ada" } as AgentRecord]} onStart={() => {}} />);
  void useChatStore.getState().loadConversations();
  await after(1000);
  isAway = false;
  await after(60_000);
  screen.getByText("Hello Ada");
});
