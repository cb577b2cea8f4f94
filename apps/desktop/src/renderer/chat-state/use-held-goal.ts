import { useDisabledAgent } from "../hq-state/agents-store.ts";
import { isRunning } from "./chats-by-agent.ts";
import { useChatStore } from "./use-chat-store.ts";

/**
 * Whether the goal of this agent's chat stands still: the HQ leaves those of a disabled agent as they
 * are. The list needn't reach as far as the chat, which then doesn't run either.
 */
export function useHeldGoal(agentId: string, conversationId: string): boolean {
  const isOff = useDisabledAgent(agentId) !== undefined;
  const isAtWork = useChatStore(({ conversations }) =>
    conversations.some((chat) => chat.id === conversationId && isRunning(chat)),
  );
  return isOff && !isAtWork;
}
