import { useAgentsStore } from "../hq-state/agents-store.ts";
import { onHqSwitch } from "../lib/hq-store.ts";
import { useChatStore } from "./use-chat-store.ts";

const MOMENT_MS = 3000;

let last: { readonly at: number; readonly agents: Promise<void> } | undefined;
const forget = () => {
  last = undefined;
};
onHqSwitch(forget);

/**
 * Reads the agents and the chats for a page that begins and for a screen that opens. At a start both
 * come together, and the second does with what was asked for the first. Ends with the agents.
 */
export function readLists(): Promise<void> {
  if (last && performance.now() - last.at < MOMENT_MS) return last.agents;
  const { error, loadAgents, refreshAgents } = useAgentsStore.getState();
  // Why the last read failed stays said until there is an answer: what lies below would jump.
  const agents = (error === null ? loadAgents() : refreshAgents()).then(() => {
    if (useAgentsStore.getState().error !== null) forget();
  });
  last = { at: performance.now(), agents };
  useChatStore.getState().loadConversations().catch(forget);
  return agents;
}
