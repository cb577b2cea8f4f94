import { act, fireEvent, screen } from "@testing-library/react";
import { vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import type { ConversationBootstrap, ConversationSummary } from "../../shared/conversations.ts";
import { accepted, bootstrap, listOf, summary } from "../chat-state/testing/fixtures.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { after, type OpenWindow, openWindow } from "./open-window.tsx";

const ada = {
  id: "a1",
  name: "Ada",
  status: "active",
  effortLevels: ["low", "high"],
  config: { model: "claude", mcpServers: ["mail", "files"] },
} as unknown as AgentRecord;

export const plans = summary({ title: "Plans", lastSeq: 1 });
export const dates = summary({ id: "c2", title: "Dates", lastSeq: 1 });

interface ChatWindow extends OpenWindow {
  /** What the HQ knows of each conversation; read whenever one opens. */
  readonly hq: Record<string, ConversationBootstrap>;
  sent(): readonly unknown[];
}

/** The application with the chats "Plans" and "Dates", the first one on show. */
export async function openChat(answers: Partial<BridgeApi> = {}): Promise<ChatWindow> {
  const hq: Record<string, ConversationBootstrap> = {
    c1: bootstrap({}, plans),
    c2: bootstrap({}, dates),
  };
  const rows = () => Object.values(hq).map(({ conversation }) => conversation);
  const send = vi.fn<BridgeApi["chatSend"]>(async ({ id }, turn) =>
    accepted(turn, (hq[id]?.throughSeq ?? 0) + 1, { conversationId: id }),
  );
  const bridge = await openWindow({
    agentsList: async () => [ada],
    chatListConversations: async () => listOf(rows()),
    chatGetConversation: async ({ id }) => hq[id]?.conversation ?? null,
    chatGetInitialState: async ({ id }) => hq[id] ?? bootstrap(),
    chatSubscribeConversation: async () => {},
    chatUnsubscribeConversation: async () => {},
    chatSend: send,
    chatWithdraw: () => {},
    subagentsList: async () => [],
    ...answers,
  });
  await show(plans);
  return { ...bridge, hq, sent: () => send.mock.calls.map(([, , text]) => text) };
}

export async function show({ id }: ConversationSummary): Promise<void> {
  await act(() => useChatStore.getState().selectConversation(id));
  await after(20);
}

export const messageBox = () =>
  screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Message" });

export const write = (text: string) => fireEvent.change(messageBox(), { target: { value: text } });

export async function press(key: string, more: KeyboardEventInit = {}): Promise<void> {
  fireEvent.keyDown(document.activeElement ?? document.body, { key, code: key, ...more });
  await after(20);
}
