import { useMemo } from "react";
import type { ConversationSummary } from "../../shared/conversations.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";

/** The conversations with the name of their agent, also where an older HQ left it out. */
export function useChatList(): readonly ConversationSummary[] {
  const conversations = useChatStore((state) => state.conversations);
  const agents = useAgentsStore((state) => state.agents);
  return useMemo(
    () =>
      conversations.map((chat) =>
        chat.agentName
          ? chat
          : { ...chat, agentName: agents.find(({ id }) => id === chat.agentId)?.name ?? "" },
      ),
    [conversations, agents],
  );
}
