import { create } from "zustand";

interface AgentView {
  readonly open: boolean;
  readonly showsAll: boolean;
  readonly showsArchived: boolean;
}

interface AgentViews {
  readonly byAgent: Readonly<Record<string, AgentView>>;
  /** The agent whose row takes the focus as soon as the sidebar is wide again. */
  readonly focusNext: string | null;
}

const initial: AgentViews = { byAgent: {}, focusNext: null };
const closed: AgentView = { open: false, showsAll: false, showsArchived: false };

/** How far each agent's list of chats is opened. */
export const useAgentViews = create<AgentViews>()(() => initial);

export const useAgentView = (agentId: string): AgentView =>
  useAgentViews(({ byAgent }) => byAgent[agentId] ?? closed);

export const resetAgentViews = (): void => useAgentViews.setState(initial);

export function openAgent(agentId: string): void {
  change(agentId, () => ({ open: true }));
}

export function focusAgent(agentId: string): void {
  openAgent(agentId);
  useAgentViews.setState({ focusNext: agentId });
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
