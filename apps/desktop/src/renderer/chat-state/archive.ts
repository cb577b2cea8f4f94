import type { ConversationSummary } from "../../shared/conversations.ts";

export const STOP_THE_REPLY_FIRST = "Stop the reply first.";

/** Why the HQ doesn't change a chat now: in the user's words, and as the HQ calls it. */
export interface ChatRefusal {
  readonly sentence: string;
  readonly reason: string | null;
}

interface Obstacle {
  readonly reason: string;
  readonly sentence: string;
  readonly isThere: (chat: ConversationSummary, hasPendingWakeUp: boolean) => boolean;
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
    isThere: (_chat, hasPendingWakeUp) => hasPendingWakeUp,
  },
];

export const archiveRefusalSentence = (reason: string | null): string | null =>
  reason === "agent_removed"
    ? "This agent was removed. Its chats stay archived."
    : (obstacleOf(reason)?.sentence ?? null);

const obstacleOf = (reason: string | null) =>
  OBSTACLES.find((obstacle) => obstacle.reason === reason);

/** Why archiving the conversation would be refused, as far as the page can tell. */
export const archiveBlockReason = (
  chat: ConversationSummary,
  hasPendingWakeUp: boolean,
): string | null =>
  OBSTACLES.find(({ isThere }) => isThere(chat, hasPendingWakeUp))?.sentence ?? null;

/** Whether a refusal's reason has ended since. Offline, a chat can't be asked to change at all. */
export function isObstacleGone(
  { reason }: ChatRefusal,
  chat: ConversationSummary,
  hasPendingWakeUp: boolean,
): boolean {
  if (reason === "offline") return !chat.offline;
  const obstacle = obstacleOf(reason);
  return obstacle !== undefined && !obstacle.isThere(chat, hasPendingWakeUp);
}

export const canRestore = ({
  status,
  archivedAt,
}: Pick<ConversationSummary, "status" | "archivedAt">): boolean =>
  status === "archived" && Boolean(archivedAt);
