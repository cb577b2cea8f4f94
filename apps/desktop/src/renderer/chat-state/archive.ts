import type { ConversationSummary } from "../../shared/conversations.ts";

export const STOP_THE_REPLY_FIRST = "Stop the reply first.";

interface Surroundings {
  readonly hasPendingWakeUp: boolean;
}

interface Obstacle {
  readonly reason: string;
  readonly sentence: string;
  readonly isThere: (chat: ConversationSummary, around: Surroundings) => boolean;
}

/** While one of these lasts, the HQ refuses to change the chat. */
const OBSTACLES: readonly Obstacle[] = [
  {
    reason: "running",
    sentence: STOP_THE_REPLY_FIRST,
    isThere: ({ status, activeTurnId }) => status === "running" || Boolean(activeTurnId),
  },
  {
    reason: "goal",
    sentence: "Pause or clear the goal first.",
    isThere: ({ goal }) => goal?.status === "active" || goal?.status === "waiting",
  },
  {
    reason: "wake_up",
    sentence: "Cancel the wake-up first (agent page → Work).",
    isThere: (_chat, { hasPendingWakeUp }) => hasPendingWakeUp,
  },
];

export const archiveRefusalSentence = (reason: string | null): string | null =>
  reason === "agent_removed"
    ? "This agent was removed. Its chats stay archived."
    : (OBSTACLES.find((obstacle) => obstacle.reason === reason)?.sentence ?? null);

/** Why archiving the conversation would be refused, as far as the page can tell. */
export const archiveBlockReason = (
  chat: ConversationSummary,
  around: Surroundings,
): string | null => OBSTACLES.find(({ isThere }) => isThere(chat, around))?.sentence ?? null;

/** Whether what a refusal gives as its reason has ended since. */
export function isObstacleGone(
  refusal: string,
  chat: ConversationSummary,
  around: Surroundings,
): boolean {
  const obstacle = OBSTACLES.find(({ sentence }) => refusal.includes(sentence));
  return obstacle !== undefined && !obstacle.isThere(chat, around);
}

export const canRestore = ({
  status,
  archivedAt,
}: Pick<ConversationSummary, "status" | "archivedAt">): boolean =>
  status === "archived" && Boolean(archivedAt);
