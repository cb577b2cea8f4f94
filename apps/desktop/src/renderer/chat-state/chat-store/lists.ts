import {
  type ConversationListResult,
  type ConversationRef,
  type ConversationSummary,
  EVERY_CONVERSATION,
} from "../../../shared/conversations.ts";
import { isRecord } from "../../../shared/records.ts";
import { holdHq } from "../../hq-state/hq-store.ts";
import { mobileError } from "../chat-errors.ts";
import {
  type ConversationKey,
  conversationKey,
  conversationRefFromKey,
  refFor,
} from "../conversation-keys.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { createOfflineMode, isOffline } from "./offline.ts";
import type { ChatActions, ChatState, ChatStore } from "./state.ts";
import {
  mergeConversations,
  reconcileFirstPage,
  rowOf,
  type Summaries,
  summaryOf,
  withRevisionOf,
  withRunsSettled,
} from "./summaries.ts";
import { newestChange, withRunsEndedUnread } from "./unread.ts";

/** Each answer by itself would have the whole list gone through, and all at once would hold up the page. */
const CHATS_AT_ONCE = 50;

/** The list of conversations, and what the HQ says of single ones. */
export function lists(context: ChatContext) {
  const { chat, get, set, inner } = context;
  const offline = createOfflineMode(context);
  const isSameHq = holdHq();

  /** Counts first pages: an answer that belongs to an earlier one is dropped. */
  let firstPage = 0;
  let reading: Promise<void> | null = null;

  /** Without the chats that were deleted while it was on its way. */
  async function readPage(cursor?: string): Promise<ConversationListResult> {
    const page = await chat.chatListConversations(cursor);
    return { ...page, items: page.items.filter((row) => !inner.isGone(conversationKey(row))) };
  }

  /** What is new of chats: with their rows changes what depends on how their runs stand. */
  function takeIn(incoming: Summaries, changes: (state: ChatStore) => Partial<ChatState>): void {
    inner.lookBehindQuietRuns(incoming);
    reopenRestored(incoming);
    set((state) => ({
      unreadConversations: withRunsEndedUnread(state, incoming),
      ...withRunsSettled(state, incoming),
      ...changes(state),
    }));
  }

  async function readFirstPage(request: number): Promise<void> {
    const before = new Map(get().conversations.map((row) => [conversationKey(row), row.revision]));
    try {
      const page = await readPage();
      if (request !== firstPage) return;
      const older = olderOnes(get(), page);
      const apart = missingOnes(get(), page, before, new Set(older));
      const behind = page.gatewayOnline ? page.items.filter(isBehind) : [];
      const isBack = isOffline(get()) && page.gatewayOnline;
      takeIn(page.items, (state) => ({
        conversations: reconcileFirstPage(state.conversations, [
          ...page.items,
          ...new Set([...(older ?? []), ...apart]),
        ]),
        heardUntil: newestChange(page.items, state.heardUntil),
        conversationListGeneration: state.conversationListGeneration + 1,
        ...listingOf(page),
        ...(older && { nextConversationCursor: state.nextConversationCursor }),
        ...(!hasLastingIssue(state, page) && { conversationError: null, connectionIssue: null }),
        // What could not be opened while the HQ was away can be opened now.
        ...(isBack && { selectionFailure: null }),
      }));
      offline.afterPage();
      if (isBack) void inner.resumeOpenConversations();
      readAgain([...apart, ...behind]);
      if (page.gatewayOnline) inner.readSurely("tabs", findTabsWithoutRow).catch(() => {});
    } catch (error) {
      if (request !== firstPage) return;
      offline.afterFailedFirstPage(error);
      throw error;
    } finally {
      if (request === firstPage) reading = null;
    }
  }

  const revisionOf = (ref: ConversationRef) => summaryOf(get(), ref)?.revision ?? 0;
  const isBehind = (read: ConversationSummary) => read.revision < revisionOf(read);

  /**
   * What the HQ says of one chat by itself. It counts whatever its revision, unless the page has heard more
   * meanwhile: an HQ that was away may have lost its last changes.
   */
  async function ask(ref: ConversationRef): Promise<ConversationSummary | null> {
    const before = revisionOf(ref);
    const summary = await chat.chatGetConversation(ref);
    if (summary && !summary.offline && isBehind(summary) && revisionOf(ref) === before) {
      set((state) => withRevisionOf(summary, state));
    }
    return summary;
  }

  function readAgain(rows: Summaries): void {
    const isOnShow = (row: ConversationSummary) => inner.isHeld(conversationKey(row));
    // Its user may wait to write in it.
    for (const row of rows.filter(isOnShow)) void inner.refreshSummary(refFor(row));
    const others = rows.filter((row) => !isOnShow(row)).map(refFor);
    void takeInSteps(others, (ref) =>
      ask(ref).catch(() => {
        void inner.refreshSummary(ref);
        return null;
      }),
    );
  }

  /** A tab from an earlier start may lie beyond the first page, or its chat may be gone. */
  async function findTabsWithoutRow(): Promise<void> {
    const { selectedConversationRef: selected, ensureConversation } = get();
    // Its user waits to write in it.
    if (selected) await ensureConversation(selected).catch(() => {});
    const { openTabKeys, conversations } = get();
    const listed = new Set(conversations.map(conversationKey));
    const missing = openTabKeys.filter((tab) => !listed.has(tab)).map(conversationRefFromKey);
    let failure: unknown;
    await takeInSteps(missing, (tab) =>
      find(tab).catch((error) => {
        failure = error;
        return null;
      }),
    );
    if (failure) throw failure;
  }

  /** There may be hundreds. An HQ that is away is asked for them when it is back. */
  async function takeInSteps(
    refs: readonly ConversationRef[],
    read: (ref: ConversationRef) => Promise<ConversationSummary | null>,
  ): Promise<void> {
    for (let start = 0; start < refs.length; start += CHATS_AT_ONCE) {
      if (!isSameHq() || isOffline(get())) return;
      const told = await Promise.all(refs.slice(start, start + CHATS_AT_ONCE).map(read));
      inner.reconcile(...told.flatMap((summary) => summary ?? []));
    }
  }

  async function find(ref: ConversationRef): Promise<ConversationSummary | null> {
    const summary = await ask(ref).catch((error) => {
      if (mobileError(error)?.code === "not_found") return null;
      inner.handleApiError(error);
      throw error;
    });
    if (!summary) inner.purgeConversation(ref);
    return summary;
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

  async function readSummary(ref: ConversationRef): Promise<void> {
    const summary = await ask(ref);
    if (summary) inner.reconcile(summary);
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

    async loadChatsOf(agentId) {
      let cursor: string | undefined;
      let found: Summaries;
      do {
        const page = await chat.chatListConversations(cursor, agentId);
        found = page.items;
        inner.reconcile(...found);
        cursor = page.nextCursor ?? undefined;
        // Those that were put away lately come first too.
      } while (cursor && found.every(({ status }) => status === "archived"));
    },

    async ensureConversation(ref) {
      const row = rowOf(get(), ref);
      if (row && row.status !== "deleted") return row;
      const summary = await find(ref);
      if (summary) inner.reconcile(summary);
      return summary;
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      async whenFirstPageRead() {
        while (reading) await reading;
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

      ask,

      refreshSummary: (ref) =>
        inner.readSurely(`summary of ${ref.id}`, () => readSummary(ref)).catch(() => {}),

      adoptConflict(ref, error) {
        const conflict = mobileError(error);
        const current = conflict?.details?.current;
        if (conflict?.code !== "revision_conflict" || !isRecord(current)) return null;
        const row = rowOf(get(), ref);
        // The HQ knows nothing of the fields that tell where the page has the row from.
        if (row) {
          const { origin, offline, readOnly } = row;
          inner.reconcile({ ...row, ...current, origin, offline, readOnly });
        }
        return typeof current.revision === "number" ? current.revision : null;
      },

      handleApiError: offline.handleApiError,
    } satisfies Partial<InnerOperations>,
  };
}

/**
 * The chats that the user has open but the first page doesn't reach, unless they are sure to stand as
 * they did: without its row nothing can be written in a chat. And those that came or changed while it
 * was read, which may have moved them onto it. They stay in the list, and the HQ is asked for each by
 * itself.
 */
function missingOnes(
  { conversations, openTabKeys, conversationOwnersByConversation }: ChatStore,
  { items, nextCursor, gatewayOnline }: ConversationListResult,
  before: ReadonlyMap<ConversationKey, number>,
  older: ReadonlySet<ConversationSummary>,
): readonly ConversationSummary[] {
  const listed = new Set(items.map(conversationKey));
  // What was kept of the list may be less than there is.
  const isWhole = nextCursor === null && gatewayOnline;
  return conversations.filter((row) => {
    const key = conversationKey(row);
    const isOpen = openTabKeys.includes(key) || key in conversationOwnersByConversation;
    const isNews = before.get(key) !== row.revision;
    return !listed.has(key) && (isNews || (isOpen && !isWhole && !older.has(row)));
  });
}

/**
 * What the later pages have brought stays, where this one still leads to it: its last chat is as it
 * was. Otherwise more has changed than a page holds, and the chats between are missing.
 */
function olderOnes(
  state: ChatStore,
  page: ConversationListResult,
): readonly ConversationSummary[] | null {
  const { conversations, conversationListGeneration, gatewayOnline } = state;
  const last = page.items.at(-1);
  const known = last && rowOf(state, last);
  const isOnline = gatewayOnline && page.gatewayOnline && conversationListGeneration > 0;
  if (!isOnline || page.nextCursor === null || known?.updatedAt !== last?.updatedAt) return null;
  const listed = new Set(page.items.map(conversationKey));
  return conversations.filter(
    (row) => !listed.has(conversationKey(row)) && row.updatedAt <= (last?.updatedAt ?? ""),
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
