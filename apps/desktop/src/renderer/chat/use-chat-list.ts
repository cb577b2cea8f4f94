import { useMemo } from "react";
import type { ConversationSummary } from "../../shared/conversations.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { currentAgentName, useAgentsStore } from "../hq-state/agents-store.ts";

/**
 * The user's conversations, with the name that their agent has by now. Those of sub-agents come into
 * the store with the HQ's news only, and are shown where they belong: with the chat they work for.
 */
export function useChatList(): readonly ConversationSummary[] {
  const conversations = useChatStore((state) => state.conversations);
  const agents = useAgentsStore((state) => state.agents);
  return useMemo(
    () =>
      conversations
        .filter(({ kind = "user" }) => kind === "user")
        .map((chat) => {
          const agentName = currentAgentName({ agents }, chat);
          return agentName === chat.agentName ? chat : { ...chat, agentName };
        }),
    [conversations, agents],
  );
}
