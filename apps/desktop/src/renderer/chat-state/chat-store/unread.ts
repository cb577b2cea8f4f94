import { compareText } from "../../../shared/compare.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { withoutMember } from "../../lib/without.ts";
import { mobileError } from "../chat-errors.ts";
import { seenChatKey } from "../coming-chat.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
import { isReply } from "../projection/replies.ts";
import { isNews, isQuietReply } from "../quiet-reply.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { MAX_CONVERSATION_REOPEN_ATTEMPTS } from "./reopening.ts";
import { reopenDelayMs } from "./retry-delay.ts";
import type { ChatState } from "./state.ts";
import { isIdle, rowOf, type Summaries } from "./summaries.ts";

/**
 * A chat is unread when a run of it has told something while it wasn't on show. A row tells of
 * the last run alone, and one without news may follow one with some: those are looked for.
 */
export function unread({ chat, get, set, after }: ChatContext) {
  /** By now the row is known, so nothing else would ask again for what could not be read. */
  async function markNews(key: ConversationKey, since: string, attempt = 0): Promise<void> {
    try {
      const { messages } = await chat.chatGetInitialState(refOf(key));
      if (seenChatKey(get()) === key) return;
      const hasNews = messages.some(
        (message) => message.updatedAt > since && isReply(message) && isNews(message),
      );
      if (hasNews) set((now) => ({ unreadConversations: withUnread(now, [key]) }));
    } catch (error) {
      const isGone = mobileError(error)?.code === "not_found";
      if (isGone || attempt === MAX_CONVERSATION_REOPEN_ATTEMPTS) return;
      after(reopenDelayMs(attempt), () => void markNews(key, since, attempt + 1));
    }
  }

  return {
    inner: {
      lookBehindQuietRuns(incoming) {
        const state = get();
        for (const summary of endedOutOfSight(state, incoming).filter(endsQuietly)) {
          const row = rowOf(state, summary.id);
          void markNews(summary.id, row?.updatedAt ?? state.heardUntil ?? "");
        }
      },
    } satisfies Partial<InnerOperations>,
  };
}

/** The chats in which a run has ended since the page last heard of them, while they weren't on show. */
function endedOutOfSight(state: ChatState, incoming: Summaries): Summaries {
  const { heardUntil } = state;
  const seen = seenChatKey(state);
  return incoming.filter((summary) => {
    const isUsers = (summary.kind ?? "user") === "user" && summary.status !== "deleted";
    if (!isUsers || !isIdle(summary) || summary.id === seen) return false;
    const row = rowOf(state, summary.id);
    if (row) {
      return summary.revision >= row.revision && (!isIdle(row) || summary.lastSeq > row.lastSeq);
    }
    const { updatedAt, lastSeq } = summary;
    return heardUntil !== null && updatedAt > heardUntil && !isAhead(updatedAt) && lastSeq > 0;
  });
}

/** The unread set with the conversations in which a run has told something out of sight. */
export function withRunsEndedUnread(
  state: ChatState,
  incoming: Summaries,
): ReadonlySet<ConversationKey> {
  const told = endedOutOfSight(state, incoming).filter((summary) => !endsQuietly(summary));
  return withUnread(
    state,
    told.map(({ id }) => id),
  );
}

const withUnread = (
  { unreadConversations }: Pick<ChatState, "unreadConversations">,
  keys: readonly ConversationKey[],
): ReadonlySet<ConversationKey> =>
  keys.every((key) => unreadConversations.has(key))
    ? unreadConversations
    : new Set([...unreadConversations, ...keys]);

/** A chat in which the user writes has been read, also where a closed tab has brought it up. */
export const noteRead = ({ set }: Pick<ChatContext, "set">, key: ConversationKey): void =>
  set(({ unreadConversations: unread }) => ({
    unreadConversations: withoutMember(unread, key),
  }));

const endsQuietly = ({ lastMessagePreview }: ConversationSummary): boolean =>
  isQuietReply(lastMessagePreview ?? "");

/** The newest change among these and one that is known; the texts of times are in their order. */
export const newestChange = (summaries: Summaries, known: string | null): string =>
  [known ?? "", ...summaries.map(({ updatedAt }) => updatedAt)].reduce(
    (last, time) => (compareText(time, last) > 0 && !isAhead(time) ? time : last),
    "",
  );

const DAY_MS = 86_400_000;

/** The HQ's clock was put back since. Until that day comes, every other chat would pass for read. */
const isAhead = (time: string): boolean => time > new Date(Date.now() + DAY_MS).toISOString();
