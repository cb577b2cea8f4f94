import {
  type ConversationListResult,
  type ConversationSummary,
  EVERY_CONVERSATION,
} from "../../../shared/conversations.ts";
import { createLatestByName } from "../../../shared/latest.ts";
import { type ConversationKey, conversationKey, refFor } from "../conversation-keys.ts";
import { chatsWithWords } from "../unsent.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { asOffline, createOfflineMode, isOffline } from "./offline.ts";
import type { ChatActions, ChatState, ChatStore } from "./state.ts";
import {
  isBehind,
  mergeConversations,
  reconcileFirstPage,
  rowOf,
  type Summaries,
  summaryOf,
  withRunsSettled,
} from "./summaries.ts";
import { newestChange, withRunsEndedUnread } from "./unread.ts";

/**
 * The list of conversations, the latest change first. One agent's may fill its first pages, so those of
 * an agent on show are read for that agent.
 */
export function lists(context: ChatContext) {
  const { chat, get, set, inner } = context;
  const offline = createOfflineMode(context);

  /** Counts first pages: an answer that belongs to an earlier one is dropped. */
  let firstPage = 0;
  let reading: Promise<void> | null = null;
  /** What the later pages have brought may be out of date. */
  let hasMissedNews = true;
  /** The newest change that was known when the list began anew: of an agent's chats what came since is news. */
  let heardBefore: string | null = null;
  /** The agents whose chats are on show, each as often as they are. */
  const followed: string[] = [];
  const readingsOf = createLatestByName();

  /** Without the chats that were deleted while it was on its way. */
  async function readPage(cursor?: string, agentId?: string): Promise<ConversationListResult> {
    const page = await chat.chatListConversations(cursor, agentId);
    return { ...page, items: page.items.filter((row) => !inner.isGone(conversationKey(row))) };
  }

  /** What is new of chats: with their rows changes what depends on how their runs stand. */
  function takeIn(
    incoming: Summaries,
    changes: (state: ChatStore) => Partial<ChatState>,
    heardUntil = get().heardUntil,
  ): void {
    inner.lookBehindQuietRuns(incoming);
    reopenRestored(incoming);
    set((state) => ({
      unreadConversations: withRunsEndedUnread({ ...state, heardUntil }, incoming),
      ...withRunsSettled(state, incoming),
      ...changes(state),
    }));
  }

  const revisions = () =>
    new Map(get().conversations.map((row) => [conversationKey(row), row.revision]));

  /**
   * Of the rows that the page doesn't list those stay that lie beyond it. So do the chats that the user
   * has open or has written in, as without its row nothing can be written in one, and those that came or
   * changed while the page was read: the HQ is asked for each by itself.
   */
  function takeFirstPage(
    page: ConversationListResult,
    before: ReadonlyMap<ConversationKey, number>,
    isBeyond: (row: ConversationSummary) => boolean,
    changes: (state: ChatStore) => Partial<ChatState>,
    heardUntil = get().heardUntil,
  ): void {
    const { conversations, openTabKeys, conversationOwnersByConversation: owners } = get();
    const open = new Set([...openTabKeys, ...Object.keys(owners), ...chatsWithWords()]);
    const listed = new Set(page.items.map(conversationKey));
    const others = conversations.filter((row) => !listed.has(conversationKey(row)));
    const beyond = others.filter(isBeyond);
    const apart = others.filter((row) => {
      const key = conversationKey(row);
      const isNews = before.get(key) !== row.revision;
      return !isBeyond(row) && (isNews || (open.has(key) && !isWhole(page)));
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
  }

  async function readFirstPage(request: number): Promise<void> {
    const before = revisions();
    try {
      const page = await readPage();
      if (request !== firstPage) return;
      const isBack = isOffline(get()) && page.gatewayOnline;
      const leadsOn = !hasMissedNews && leadsToOlder(get(), page);
      const { conversations, heardUntil } = get();
      if (!leadsOn) heardBefore = heardUntil && newestChange(conversations, heardUntil);
      const end = isWhole(page) ? "" : (page.items.at(-1)?.updatedAt ?? "");
      takeFirstPage(
        page,
        before,
        ({ agentId, updatedAt }) => updatedAt <= end && (leadsOn || followed.includes(agentId)),
        (state) => ({
          heardUntil: newestChange(page.items, state.heardUntil),
          conversationListGeneration: state.conversationListGeneration + 1,
          ...listingOf(page),
          ...(leadsOn && { nextConversationCursor: state.nextConversationCursor }),
          ...(!leadsOn && page.gatewayOnline && { agentCursors: {} }),
          ...(!hasLastingIssue(state, page) && { conversationError: null, connectionIssue: null }),
          // What could not be opened while the HQ was away can be opened now.
          ...(isBack && { selectionFailure: null }),
        }),
      );
      hasMissedNews = !page.gatewayOnline;
      offline.afterPage();
      if (isBack) void inner.resumeOpenConversations();
      if (page.gatewayOnline) inner.findOpenOnes();
      readFollowed();
    } catch (error) {
      if (request !== firstPage) return;
      offline.afterFailedFirstPage(error);
      throw error;
    } finally {
      if (request === firstPage) reading = null;
    }
  }

  /** An agent's next chats; those that were put away lately would come first, so it goes on behind them. */
  async function readChatsOf(agentId: string, cursor?: string): Promise<ConversationListResult> {
    const page = await readPage(cursor, agentId);
    if (page.nextCursor === null || page.items.some(({ status }) => status !== "archived")) {
      return page;
    }
    const next = await readChatsOf(agentId, page.nextCursor);
    return { ...next, items: [...page.items, ...next.items] };
  }

  const goOnAt = (agentId: string, cursor: string | null | undefined) => (state: ChatStore) => ({
    agentCursors: { ...state.agentCursors, [agentId]: cursor },
  });

  const readOwnList = (agentId: string) =>
    inner.readSurely(`chats of ${agentId}`, () => readFirstChatsOf(agentId));

  async function readFirstChatsOf(agentId: string): Promise<void> {
    const { isLast } = readingsOf(agentId).begin();
    set(goOnAt(agentId, undefined));
    const before = revisions();
    try {
      const page = await readChatsOf(agentId);
      if (!isLast()) return;
      const isOthers = (row: ConversationSummary) => row.agentId !== agentId;
      if (page.gatewayOnline) {
        takeFirstPage(page, before, isOthers, goOnAt(agentId, page.nextCursor), heardBefore);
      } else {
        set(goOnAt(agentId, ""));
        inner.reconcile(...page.items);
      }
    } catch (error) {
      if (isLast()) set(goOnAt(agentId, ""));
      throw error;
    }
  }

  /** The chats of agents on show that haven't been read for them. */
  function readFollowed(): void {
    const { nextConversationCursor, agentCursors } = get();
    if (nextConversationCursor === null) return;
    for (const agentId of new Set(followed)) {
      if (!(agentId in agentCursors)) readOwnList(agentId).catch(() => {});
    }
  }

  /** An open chat that was archived has no live link. It gets one when the first news of its return comes. */
  function reopenRestored(incoming: Summaries): void {
    const state = get();
    for (const summary of incoming) {
      if (summary.status === "archived" || !inner.isHeld(conversationKey(summary))) continue;
      if (summaryOf(state, summary)?.status === "archived") {
        void inner.reopenForOwners(refFor(summary));
      }
    }
  }

  const actions = {
    loadConversations() {
      firstPage += 1;
      const done = readFirstPage(firstPage);
      reading = done.catch(() => {});
      return done;
    },

    async loadMoreConversations() {
      while (reading) await reading;
      const { nextConversationCursor } = get();
      if (nextConversationCursor === null) return;
      const request = firstPage;
      const page = await readPage(nextConversationCursor).catch((error) => {
        if (request !== firstPage) return null;
        inner.handleApiError(error);
        throw error;
      });
      // The list has begun anew since, and may go on from elsewhere.
      if (!page || request !== firstPage) return get().loadMoreConversations();
      // Older chats are no news: scrolling down to them marks none unread.
      set((state) => ({
        conversations: mergeConversations(state.conversations, page.items),
        ...withRunsSettled(state, page.items),
        ...listingOf(page),
        // Only a first page makes all rows writable again.
        gatewayOnline: state.gatewayOnline && page.gatewayOnline,
      }));
      offline.afterPage();
    },

    followChatsOf(agentId) {
      followed.push(agentId);
      readFollowed();
      return () => void followed.splice(followed.indexOf(agentId), 1);
    },

    async loadOlderChatsOf(agentId) {
      const cursor = get().agentCursors[agentId];
      if (!cursor) return readOwnList(agentId);
      const page = await readChatsOf(agentId, cursor).catch((error) => {
        inner.handleApiError(error);
        throw error;
      });
      // Unless the list has begun anew since.
      if (get().agentCursors[agentId] !== cursor) return;
      set((state) => ({
        conversations: mergeConversations(state.conversations, page.items),
        ...withRunsSettled(state, page.items),
        ...goOnAt(agentId, page.nextCursor)(state),
      }));
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      async whenFirstPageRead() {
        while (reading) await reading;
      },

      noteMissedNews() {
        hasMissedNews = true;
      },

      reconcile(...told) {
        const incoming = told.filter((summary) => !inner.isGone(conversationKey(summary)));
        if (incoming.length === 0) return;
        takeIn(incoming, (state) => ({
          conversations: mergeConversations(state.conversations, incoming),
          projections: incoming.reduce(withSummary, state.projections),
        }));
        // A row from the cache is read-only until the HQ is heard again, so somebody has to ask it.
        const isAway = incoming.some((summary) => summary.offline);
        if (isAway && get().gatewayOnline) offline.markOffline();
      },

      handleApiError: offline.handleApiError,
    } satisfies Partial<InnerOperations>,
  };
}

/** What was kept of the list while the HQ is away may be less than there is. */
const isWhole = ({ nextCursor, gatewayOnline }: ConversationListResult): boolean =>
  nextCursor === null && gatewayOnline;

/**
 * Whether the page's last chat is as it was, so that those follow which the later pages have brought.
 * Otherwise more has changed than a page holds, and the chats between are missing.
 */
function leadsToOlder(
  state: ChatStore,
  { items, nextCursor, gatewayOnline }: ConversationListResult,
) {
  const last = items.at(-1);
  const isOnline = state.gatewayOnline && gatewayOnline;
  return (
    isOnline && nextCursor !== null && !!last && rowOf(state, last)?.updatedAt === last.updatedAt
  );
}

/** A list neither brings back a chat's lost link, nor the HQ when it came from the cache. */
function hasLastingIssue(state: ChatStore, page: ConversationListResult): boolean {
  if (!state.connectionIssue) return false;
  const key = conversationKey(state.connectionIssue.conversation);
  if (key === conversationKey(EVERY_CONVERSATION)) return !page.gatewayOnline;
  const isLost =
    key in state.conversationOwnersByConversation && !(key in state.subscribedConversations);
  return isLost && page.gatewayOnline;
}

const listingOf = (page: ConversationListResult) => ({
  nextConversationCursor: page.nextCursor,
  conversationAuthority: page.authority,
  gatewayOnline: page.gatewayOnline,
});

/** An open conversation takes the summary over unless the frames have told more already. */
function withSummary(
  projections: ChatStore["projections"],
  summary: ConversationSummary,
): ChatStore["projections"] {
  const key = conversationKey(summary);
  const projection = projections[key];
  if (!projection || summary.revision < projection.conversation.revision) return projections;
  const conversation = {
    ...projection.conversation,
    ...summary,
    // The HQ leaves out what isn't set, and an earlier value must not outlive that.
    effort: summary.effort ?? null,
    goal: summary.goal ?? null,
  };
  return { ...projections, [key]: { ...projection, conversation } };
}
