import type { ConversationSummary } from "../../shared/conversations.ts";

export const STOP_THE_REPLY_FIRST = "Stop the reply first.";

const REASON_SENTENCES = {
  running: STOP_THE_REPLY_FIRST,
  goal: "Pause or clear the goal first.",
  wake_up: "Cancel the wake-up first (agent page → Work).",
  agent_removed: "This agent was removed. Its chats stay archived.",
};

export const archiveRefusalSentence = (reason: string | null): string | null =>
  new Map(Object.entries(REASON_SENTENCES)).get(reason ?? "") ?? null;

/** Why archiving the conversation would be refused, as far as the page can tell. */
export function archiveBlockReason(
  { status, activeTurnId, goal }: ConversationSummary,
  { hasPendingWakeUp }: { readonly hasPendingWakeUp: boolean },
): string | null {
  if (status === "running" || activeTurnId) return REASON_SENTENCES.running;
  if (goal?.status === "active" || goal?.status === "waiting") return REASON_SENTENCES.goal;
  return hasPendingWakeUp ? REASON_SENTENCES.wake_up : null;
}

export const canRestore = ({
  status,
  archivedAt,
}: Pick<ConversationSummary, "status" | "archivedAt">): boolean =>
  status === "archived" && Boolean(archivedAt);
