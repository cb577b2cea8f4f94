import { create } from "zustand";

interface AgentView {
  readonly open: boolean;
  readonly showsAll: boolean;
  readonly showsArchived: boolean;
}

interface AgentViews {
  readonly byAgent: Readonly<Record<string, AgentView>>;
  /** The agent that the selection came to last. */
  readonly selected: string | null;
}

const initial: AgentViews = { byAgent: {}, selected: null };
const closed: AgentView = { open: false, showsAll: false, showsArchived: false };

/** How far each agent's list of chats is opened. */
const useAgentViews = create<AgentViews>()(() => initial);

export const useAgentView = (agentId: string): AgentView =>
  useAgentViews(({ byAgent }) => byAgent[agentId] ?? closed);

export const resetAgentViews = (): void => useAgentViews.setState(initial);

export function openAgent(agentId: string): void {
  change(agentId, () => ({ open: true }));
}

/** Once for each agent that the selection comes to: a list that the user closes stays closed. */
export function openSelectedAgent(agentId: string): void {
  if (useAgentViews.getState().selected === agentId) return;
  useAgentViews.setState({ selected: agentId });
  openAgent(agentId);
}

export function toggleAgentView(agentId: string, part: keyof AgentView): void {
  change(agentId, (view) => ({ [part]: !view[part] }));
}

function change(agentId: string, patch: (view: AgentView) => Partial<AgentView>): void {
  useAgentViews.setState(({ byAgent }) => {
    const view = byAgent[agentId] ?? closed;
    return { byAgent: { ...byAgent, [agentId]: { ...view, ...patch(view) } } };
  });
}
