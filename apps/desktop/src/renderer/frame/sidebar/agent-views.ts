import { draftKey, keepDraft, readDraft, useDraft } from "../../drafts/drafts.ts";

const CLOSED = { open: false, showsAll: false, showsArchived: false };
type AgentView = typeof CLOSED;

const FIELD = "list of chats";

/** How far an agent's list of chats is opened: as the user left it, also after a restart. */
export const useAgentView = (agentId: string): AgentView =>
  useDraft(`agent:${agentId}`, FIELD, CLOSED).value;

export const openAgent = (agentId: string): void => change(agentId, () => ({ open: true }));

/** Once for each agent that the selection comes to: a list that the user closes stays closed. */
export function openSelectedAgent(agentId: string): void {
  const key = draftKey("hq", "selected agent");
  if (readDraft(key, "") === agentId) return;
  keepDraft(key, agentId);
  openAgent(agentId);
}

export const toggleAgentView = (agentId: string, part: keyof AgentView): void =>
  change(agentId, (view) => ({ [part]: !view[part] }));

function change(agentId: string, patch: (view: AgentView) => Partial<AgentView>): void {
  const key = draftKey(`agent:${agentId}`, FIELD);
  const view = readDraft(key, CLOSED);
  keepDraft(key, { ...view, ...patch(view) });
}
