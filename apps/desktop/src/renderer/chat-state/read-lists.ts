import { onAgentsChange, useAgentsStore } from "../hq-state/agents-store.ts";
import { onHqSwitch } from "../lib/hq-store.ts";
import { useChatStore } from "./use-chat-store.ts";

const MOMENT_MS = 3000;

interface Reading {
  readonly at: number;
  readonly agents: Promise<void>;
  readonly stopHearing: () => void;
}

let last: Reading | undefined;
const forget = () => {
  last?.stopHearing();
  last = undefined;
};
onHqSwitch(forget);

/**
 * Reads the agents and the chats for a page that begins and for a screen that opens. At a start both
 * come together, and the second does with what was asked for the first, unless an agent has changed
 * since. Ends with the agents.
 */
export function readLists(): Promise<void> {
  if (last && performance.now() - last.at < MOMENT_MS) return last.agents;
  forget();
  const { error, loadAgents, refreshAgents } = useAgentsStore.getState();
  // Why the last read failed stays said until there is an answer: what lies below would jump.
  const agents = (error === null ? loadAgents() : refreshAgents()).then(() => {
    if (useAgentsStore.getState().error !== null) forget();
  });
  last = { at: performance.now(), agents, stopHearing: onAgentsChange(forget) };
  useChatStore.getState().loadConversations().catch(forget);
  return agents;
}
