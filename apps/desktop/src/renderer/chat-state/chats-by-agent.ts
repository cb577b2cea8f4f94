import { compareText } from "../../shared/compare.ts";
import type { ConversationSummary } from "../../shared/conversations.ts";
import { localDay } from "../words/times.ts";
import { withoutMarks } from "../words/without-marks.ts";
import { isIdle, isUnusedConversation } from "./chat-store/summaries.ts";
import type { ConversationKey } from "./conversation-keys.ts";
import { holdsUnsent } from "./unsent.ts";

type Chats = readonly ConversationSummary[];

/** The chats that the sidebar lists, by agent, the latest change first. */
export function chatsByAgent(
  conversations: Chats,
  selectedKey: ConversationKey | null,
): ReadonlyMap<string, Chats> {
  const listed = conversations.filter(
    (chat) =>
      (chat.kind ?? "user") === "user" &&
      chat.status !== "deleted" &&
      (!isUnusedConversation(chat) || chat.id === selectedKey),
  );
  const latestFirst = listed.toSorted((a, b) => compareText(b.updatedAt, a.updatedAt));
  return Map.groupBy(latestFirst, ({ agentId }) => agentId);
}

export function splitArchived(chats: Chats): { active: Chats; archived: Chats } {
  return {
    active: chats.filter((chat) => !isPutAway(chat)),
    archived: chats.filter(isPutAway),
  };
}

/** Not as long as it holds something unsent. */
export const isPutAway = (chat: ConversationSummary): boolean =>
  chat.status === "archived" && !holdsUnsent(chat.id);

export const isRunning = (chat: ConversationSummary): boolean => !isIdle(chat);

/**
 * Itself, or a sub-agent that it has left to work in the background. While the HQ is away nobody
 * knows, and a killed one does nothing.
 */
export const isAtWork = (chat: ConversationSummary): boolean =>
  !chat.offline && (isRunning(chat) || (chat.backgroundAgents ?? 0) > 0);

/** What another agent wrote comes wrapped in marks of the HQ. */
const HQ_MARKS = /<\/?(sub)?agent-message[^>]*(>|$)|<\/?[a-z-]*$/g;

/** The last message in words. */
export const previewOf = ({ lastMessagePreview }: ConversationSummary): string =>
  withoutMarks((lastMessagePreview ?? "").replace(HQ_MARKS, "").trim());

const RECENT_CHATS = 5;

/** The latest few; those further down that the user is busy with follow them. */
export const recentChats = (chats: Chats, busyWith: readonly (ConversationKey | null)[]): Chats =>
  chats.filter(({ id }, index) => index < RECENT_CHATS || busyWith.includes(id) || holdsUnsent(id));

export const hasMoreThanRecent = (chats: Chats): boolean => chats.length > RECENT_CHATS;

export function archivedLine(archivedAt: string | null | undefined): string {
  const day = localDay(archivedAt);
  return day ? `Archived ${day}` : "Archived";
}
