import { isActiveAgent, useAgentsStore } from "../hq-state/agents-store.ts";
import { isRunning } from "./chats-by-agent.ts";
import { useChatStore } from "./use-chat-store.ts";

/** Whether the goal of this chat stands still: the HQ leaves those of a disabled agent as they are. */
export function useHeldGoal(conversationId: string): boolean {
  const chat = useChatStore(({ conversations }) =>
    conversations.find(({ id }) => id === conversationId),
  );
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === chat?.agentId));
  return !!chat && !isRunning(chat) && !!agent && !isActiveAgent(agent);
}
