// @vitest-environment happy-dom
import { cleanup, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../shared/conversations.ts";
import { bootstrap, storedRun } from "../chat-state/testing/fixtures.ts";
import { dates, openChat, show } from "../testing/open-chat.tsx";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const TYPES = `text_delta thinking_delta tool_use_start tool_result question context_compacted error
  agent_retry memory_saved memory_forgotten mcp_server_error response subagent_started
  subagent_progress subagent_finished`.split(/\s+/);
const FIELDS = `id name text input content details images options question error attempt reason
  description usage server subagentId status report`.split(/\s+/);

async function showMessages(change: (message: ConversationMessage) => unknown): Promise<void> {
  const chat = await openChat();
  const first = storedRun("first", 0).map(change) as ConversationMessage[];
  chat.hq.c2 = bootstrap({ messages: [...first, ...storedRun("second", 2)] }, dates);
  await show(dates);
}

test.each([[null], [[null]], [7], [{ toString: null }]])(
  "events whose fields hold %j are drawn as far as they go",
  async (value) => {
    const fields = Object.fromEntries(FIELDS.map((field) => [field, value]));
    const events = TYPES.map((type) => ({ ...fields, type }) as MobileAgentEvent);
    await showMessages((message) =>
      message.role === "assistant"
        ? { ...message, content: { type: "assistant", events } }
        : message,
    );
    expect(screen.getByText("reply to second")).toBeTruthy();
    expect(screen.queryByText(/can't be shown/)).toBeNull();
  },
);

test("a row that can't be drawn takes only itself", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  await showMessages((message) =>
    message.role === "user"
      ? { ...message, content: { ...message.content, images: [null] } }
      : message,
  );
  expect(screen.getByText("This part of the chat can't be shown.")).toBeTruthy();
  expect(screen.getByText("reply to first")).toBeTruthy();
});
