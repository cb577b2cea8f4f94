import { requestOf } from "../chat-state/coming-chat.ts";
import type { ConversationKey } from "../chat-state/conversation-keys.ts";
import { currentAgentName, useAgentsStore } from "../hq-state/agents-store.ts";
import type { SelectedChat } from "./selected-chat.ts";

/** It describes the message box too: the next sentence may be meant for another agent. */
export const CHAT_TITLE = "chat-title";

interface ChatTitleProps {
  chat: SelectedChat | null;
  comingKey: ConversationKey | null;
}

/** Tells somebody who doesn't see the tabs which chat is on show, and with whom. */
export function ChatTitle({ chat, comingKey }: ChatTitleProps) {
  const [agentId = chat?.agentId ?? ""] = requestOf(comingKey ?? "");
  const agentName = useAgentsStore((state) =>
    currentAgentName(state, { agentId, agentName: chat?.row?.agentName ?? "" }),
  );
  const title = comingKey ? "New chat" : (chat?.row?.title ?? "Chat");
  return (
    <h1 id={CHAT_TITLE} tabIndex={-1} className="sr-only">
      {[title, agentName].filter(Boolean).join(", with ")}
    </h1>
  );
}
