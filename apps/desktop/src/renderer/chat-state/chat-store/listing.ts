import type { ConversationListResult, ConversationSummary } from "../../../shared/conversations.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import { chatsWithWords } from "../unsent.ts";
import type { ChatContext } from "./context.ts";
import { asOffline } from "./offline.ts";
import type { ChatState, ChatStore } from "./state.ts";
import {
  isBehind,
  mergeConversations,
  reconcileFirstPage,
  type Summaries,
  summaryOf,
  withRunsSettled,
} from "./summaries.ts";
import { withRunsEndedUnread } from "./unread.ts";

export type Listing = ReturnType<typeof createListing>;

type Changes = (state: ChatStore) => Partial<ChatState>;

/** Reads pages of chats and lays them over what is known. */
export function createListing({ chat, get, set, inner }: ChatContext) {
  /** Known from before the whole list began anew, and not read since: they may be gone. */
  let unsure = new Set<ConversationKey>();

  /** An open chat that was archived has no live link. It gets one when the first news of its return comes. */
  function reopenRestored(incoming: Summaries): void {
    const state = get();
    for (const summary of incoming) {
      if (summary.status === "archived" || !inner.isHeld(summary.id)) continue;
      if (summaryOf(state, summary.id)?.status === "archived") {
        void inner.reopenForOwners(summary.id);
      }
    }
  }

  /** What is new of chats: with their rows changes what depends on how their runs stand. */
  function takeIn(incoming: Summaries, changes: Changes, heardUntil = get().heardUntil): void {
    for (const { id } of incoming) unsure.delete(id);
    inner.lookBehindQuietRuns(incoming);
    reopenRestored(incoming);
    set((state) => ({
      unreadConversations: withRunsEndedUnread({ ...state, heardUntil }, incoming),
      ...withRunsSettled(state, incoming),
      ...changes(state),
    }));
  }

  return {
    takeIn,
    isUnsure: ({ id }: ConversationSummary): boolean => unsure.has(id),
    beginAnew() {
      unsure = new Set(get().conversations.map(({ id }) => id));
    },

    /** With those that were read before it, and without what was deleted while it was on its way. */
    async readPage(
      cursor?: string,
      agentId?: string,
      before: Summaries = [],
    ): Promise<ConversationListResult> {
      const page = await chat.chatListConversations(cursor, agentId);
      const items = [...before, ...page.items].filter((row) => !inner.isGone(row.id));
      // The cache may end before the list does.
      const rest = page.gatewayOnline ? null : (cursor ?? null);
      return { ...page, items, nextCursor: page.nextCursor ?? rest };
    },

    /** To be asked before a first page is read. */
    revisions: (): ReadonlyMap<ConversationKey, number> =>
      new Map(get().conversations.map((row) => [row.id, row.revision])),

    /**
     * Of the rows that the page doesn't list those stay that lie beyond it. So do the chats that the user
     * has open or has written in, as without its row nothing can be written in one, and those that came or
     * changed while the page was read: the HQ is asked for each by itself.
     */
    takeFirstPage(
      page: ConversationListResult,
      before: ReadonlyMap<ConversationKey, number>,
      isBeyond: (row: ConversationSummary) => boolean,
      changes: Changes,
      heardUntil?: string | null,
    ): void {
      const { conversations, openTabKeys, conversationOwnersByConversation: owners } = get();
      const open = new Set([...openTabKeys, ...Object.keys(owners), ...chatsWithWords()]);
      const listed = new Set(page.items.map(({ id }) => id));
      const others = conversations.filter((row) => !listed.has(row.id));
      const beyond = others.filter(isBeyond);
      const apart = others.filter((row) => {
        const isNews = before.get(row.id) !== row.revision;
        return !isBeyond(row) && (isNews || open.has(row.id));
      });
      const kept = [...beyond, ...apart];
      const behind = page.gatewayOnline ? page.items.filter((row) => isBehind(get(), row)) : [];
      const listing = [...page.items, ...(page.gatewayOnline ? kept : kept.map(asOffline))];
      takeIn(
        page.items,
        (state) => ({
          conversations: reconcileFirstPage(state.conversations, listing),
          ...changes(state),
        }),
        heardUntil,
      );
      inner.readAgain([...apart, ...behind]);
    },

    /** Scrolling down to older chats marks none unread, unless a known one has gone on. */
    takeOlder: ({ items }: ConversationListResult, changes: Changes): void =>
      takeIn(
        items,
        (state) => ({
          conversations: mergeConversations(state.conversations, items),
          ...changes(state),
        }),
        null,
      ),
  };
}

/** What was kept of the list while the HQ is away may be less than there is. */
const isWhole = ({ nextCursor, gatewayOnline }: ConversationListResult): boolean =>
  nextCursor === null && gatewayOnline;

/** What has changed last before this time lies beyond the page. */
export const endOf = (page: ConversationListResult): string =>
  isWhole(page) ? "" : (page.items.at(-1)?.updatedAt ?? "");
