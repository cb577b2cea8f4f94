import { isUnfinishedGoal } from "../../chat-state/goal-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, readDraft } from "../../drafts/drafts.ts";
import { type AgentWork, useWorkStore } from "../../hq-state/work-store.ts";

const TRUSTED_MS = 7 * 86_400_000;

/**
 * When an agent was found without any work of its own, kept from one start to the next. What it
 * takes up by itself shows in its chats, so a start needn't ask at once for all that lie idle.
 */
const idleSince = (agentId: string) => draftKey(`agent:${agentId}`, "idle since");

/** The agent had no work of its own, and no chat tells of any since. */
export function isLikelyIdle(agentId: string): boolean {
  const since = readDraft(idleSince(agentId), "");
  if (since < new Date(Date.now() - TRUSTED_MS).toISOString()) return false;
  return !useChatStore
    .getState()
    .conversations.some((chat) => chat.agentId === agentId && chat.updatedAt > since);
}

/** To be called when the agent's work has just been read. */
export function rememberIfIdle(agentId: string): void {
  const { byAgent, errors } = useWorkStore.getState();
  const work = byAgent[agentId];
  if (!work || errors[agentId] || !hasNoWork(work) || isLikelyIdle(agentId)) return;
  keepDraft(idleSince(agentId), new Date().toISOString());
}

// Wherever the user gives an agent work.
useWorkStore.subscribe(({ byAgent }, { byAgent: before }) => {
  for (const [id, work] of Object.entries(byAgent)) {
    if (work !== before[id] && !hasNoWork(work)) keepDraft(idleSince(id), undefined);
  }
});

const hasNoWork = ({ autonomy, goals, routines }: AgentWork): boolean =>
  !autonomy?.limitReached &&
  !goals.some(isUnfinishedGoal) &&
  routines.every(({ state }) => state !== "active");
