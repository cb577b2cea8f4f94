import type { ConversationListResult, ConversationSummary } from "../../../shared/conversations.ts";
import { createLatestByName } from "../../../shared/latest.ts";
import type { ChatContext } from "./context.ts";
import { endOf, type Listing } from "./listing.ts";
import type { ChatActions, ChatStore } from "./state.ts";
import { rowOf } from "./summaries.ts";

/** Who has put away more chats than these pages hold loads the older ones by hand. */
const MOST_PAGES_UNASKED = 3;

/** One agent's chats may fill the list's first pages, so those of an agent on show are read for that agent. */
export function agentLists(
  { get, set, inner }: ChatContext,
  listing: Listing,
  noteAway: () => void,
) {
  /** The agents whose chats are on show, each as often as they are. */
  const followed: string[] = [];
  const readingsOf = createLatestByName();
  /** The newest change that was known when the whole list began anew: what came since is news. */
  let heardBefore: string | null = null;

  const goOnAt = (agentId: string, cursor: string | null | undefined) => (state: ChatStore) => ({
    agentCursors: { ...state.agentCursors, [agentId]: cursor },
  });

  /** Those that were put away lately would come first, so it goes on behind them. */
  async function readLatest(agentId: string): Promise<ConversationListResult> {
    let page = await listing.readPage(undefined, agentId);
    for (let pages = 1; pages < MOST_PAGES_UNASKED; pages += 1) {
      if (!page.gatewayOnline || page.nextCursor === null || page.items.some(isActive)) break;
      page = await listing.readPage(page.nextCursor, agentId, page.items);
    }
    return page;
  }

  async function readFirstPage(agentId: string): Promise<void> {
    const { isLast } = readingsOf(agentId).begin();
    set(goOnAt(agentId, undefined));
    // The whole list may begin anew meanwhile, and is then read again for whom it matters.
    const isAwaited = () => isLast() && agentId in get().agentCursors;
    const before = listing.revisions();
    try {
      const page = await readLatest(agentId);
      if (!isAwaited()) return;
      if (page.gatewayOnline) {
        const end = endOf(page);
        listing.takeFirstPage(
          page,
          before,
          (row) => row.agentId !== agentId || (row.updatedAt <= end && !listing.isUnsure(row)),
          goOnAt(agentId, page.nextCursor),
          heardBefore,
        );
      } else {
        set(goOnAt(agentId, ""));
        noteAway();
        inner.reconcile(...page.items);
      }
    } catch (error) {
      if (isAwaited()) set(goOnAt(agentId, ""));
      throw error;
    }
  }

  const readList = (agentId: string) =>
    inner.readSurely(`chats of ${agentId}`, () => readFirstPage(agentId));

  /** The chats of agents on show that haven't been read for them. */
  function readFollowed(): void {
    const { nextConversationCursor, agentCursors } = get();
    if (nextConversationCursor === null) return;
    for (const agentId of new Set(followed)) {
      if (!(agentId in agentCursors)) readList(agentId).catch(() => {});
    }
  }

  return {
    readFollowed,
    isFollowed: (agentId: string) => followed.includes(agentId),
    noteHeard(until: string | null) {
      heardBefore = until;
    },

    actions: {
      followChatsOf(agentId) {
        followed.push(agentId);
        readFollowed();
        return () => void followed.splice(followed.indexOf(agentId), 1);
      },

      async loadOlderChatsOf(agentId) {
        const cursor = get().agentCursors[agentId];
        if (!cursor) return readList(agentId);
        const page = await listing.readPage(cursor, agentId).catch((error) => {
          inner.handleApiError(error);
          throw error;
        });
        const before = get();
        // Unless the list has begun anew since.
        if (before.agentCursors[agentId] !== cursor) return;
        listing.takeOlder(page, goOnAt(agentId, page.nextCursor));
        if (!page.gatewayOnline) return noteAway();
        // Whoever asks wants to see more, and the whole list may have brought these already.
        const isMore = page.items.some((row) => isActive(row) && !rowOf(before, row.id));
        if (page.nextCursor !== null && !isMore) await get().loadOlderChatsOf(agentId);
      },
    } satisfies Partial<ChatActions>,
  };
}

const isActive = ({ status }: ConversationSummary): boolean => status !== "archived";
