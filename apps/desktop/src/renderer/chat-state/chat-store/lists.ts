import {
  type ConversationListResult,
  type ConversationMessage,
  type ConversationRef,
  type ConversationSummary,
  EVERY_CONVERSATION,
} from "../../../shared/conversations.ts";
import { isRecord } from "../../../shared/records.ts";
import { mobileError } from "../chat-errors.ts";
import {
  type ConversationKey,
  conversationKey,
  conversationRefFromKey,
  keyOrNull,
  refFor,
  sameConversation,
} from "../conversation-keys.ts";
import { isQuietReply } from "../quiet-reply.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { createOfflineMode, isOffline } from "./offline.ts";
import { MAX_CONVERSATION_REOPEN_ATTEMPTS } from "./reopening.ts";
import { reopenDelayMs } from "./retry-delay.ts";
import type { ChatActions, ChatStore } from "./state.ts";
import {
  endedOutOfSight,
  endsQuietly,
  mergeConversations,
  newestChange,
  reconcileFirstPage,
  summaryOf,
  withRunsEndedUnread,
  withRunsSettled,
  withUnread,
} from "./summaries.ts";

/** The list of conversations, and what the HQ says of single ones. */
export function lists(context: ChatContext) {
  const { chat, get, set, after, inner } = context;
  const offline = createOfflineMode(context);

  /** Counts first pages: an answer that belongs to an earlier one is dropped. */
  let firstPage = 0;
  let reading: Promise<void> | null = null;

  /** Without the chats that were deleted while it was on its way. */
  async function readPage(cursor?: string): Promise<ConversationListResult> {
    const page = await chat.chatListConversations(cursor);
    return { ...page, items: page.items.filter((row) => !inner.isGone(conversationKey(row))) };
  }

  async function readFirstPage(request: number): Promise<void> {
    const before = new Map(get().conversations.map((row) => [conversationKey(row), row.revision]));
    try {
      const page = await readPage();
      if (request !== firstPage) return;
      const apart = missingOnes(get(), page, before);
      const older = olderOnes(get(), page);
      const isBack = isOffline(get()) && page.gatewayOnline;
      lookBehindQuietRuns(page.items);
      reopenRestored(page.items);
      set((state) => ({
        conversations: reconcileFirstPage(state.conversations, [
          ...page.items,
          ...new Set([...(older ?? []), ...apart]),
        ]),
        unreadConversations: withRunsEndedUnread(state, page.items),
        heardUntil: newestChange(page.items, state.heardUntil),
        conversationListGeneration: state.conversationListGeneration + 1,
        ...withRunsSettled(state, page.items),
        ...listingOf(page),
        ...(older && { nextConversationCursor: state.nextConversationCursor }),
        ...(!hasLastingIssue(state, page) && { conversationError: null, connectionIssue: null }),
      }));
      offline.afterPage();
      if (isBack) void inner.resumeOpenConversations();
      for (const row of apart) void inner.refreshSummary(refFor(row));
      if (page.gatewayOnline) readSurely("tabs", findTabsWithoutRow).catch(() => {});
    } catch (error) {
      if (request !== firstPage) return;
      offline.afterFailedFirstPage(error);
      throw error;
    } finally {
      if (request === firstPage) reading = null;
    }
  }

  /** By name: what calls the next try off. */
  const nextTries = new Map<string, () => void>();

  async function readSurely(
    name: string,
    read: () => Promise<unknown>,
    attempt = 0,
  ): Promise<void> {
    const callOffNext = () => nextTries.get(name)?.();
    callOffNext();
    try {
      await read();
    } catch (error) {
      inner.handleApiError(error);
      callOffNext();
      if (attempt < MAX_CONVERSATION_REOPEN_ATTEMPTS) {
        const tryAgain = () => {
          // An HQ that is still away is asked for everything when it is back. One that is back by now
          // may have been asked before this failed.
          if (!isOffline(get())) readSurely(name, read, attempt + 1).catch(() => {});
        };
        nextTries.set(name, after(reopenDelayMs(attempt), tryAgain));
      }
      throw error;
    }
  }

  /** A tab from an earlier start may lie beyond the first page, or its chat may be gone. */
  async function findTabsWithoutRow(): Promise<void> {
    const { openTabKeys, conversations, ensureConversation } = get();
    const listed = new Set(conversations.map(conversationKey));
    const missing = openTabKeys.filter((tab) => !listed.has(tab)).map(conversationRefFromKey);
    await Promise.all(missing.map(ensureConversation));
  }

  /** A chat's row tells of its last run alone, and one without news may follow one with some. */
  function lookBehindQuietRuns(incoming: readonly ConversationSummary[]): void {
    const state = get();
    for (const summary of endedOutOfSight(state, incoming).filter(endsQuietly)) {
      const row = state.conversations.find((known) => sameConversation(known, summary));
      void markNews(refFor(summary), row?.updatedAt ?? state.heardUntil ?? "");
    }
  }

  /** Whoever tells first that an open chat is no longer archived: it was held without a live link. */
  function reopenRestored(incoming: readonly ConversationSummary[]): void {
    const state = get();
    for (const summary of incoming) {
      if (summary.status === "archived" || !inner.isHeld(conversationKey(summary))) continue;
      if (summaryOf(state, summary)?.status === "archived") {
        void inner.reopenForOwners(refFor(summary));
      }
    }
  }

  /** By now the row is known, so nothing else would ask again for what could not be read. */
  async function markNews(ref: ConversationRef, since: string, attempt = 0): Promise<void> {
    const key = conversationKey(ref);
    try {
      const { messages } = await chat.chatGetInitialState(ref);
      if (keyOrNull(get().selectedConversationRef) === key) return;
      const hasNews = messages.some((message) => message.updatedAt > since && isNews(message));
      if (hasNews) set((now) => ({ unreadConversations: withUnread(now, [key]) }));
    } catch (error) {
      const isGone = mobileError(error)?.code === "not_found";
      if (isGone || attempt === MAX_CONVERSATION_REOPEN_ATTEMPTS) return;
      after(reopenDelayMs(attempt), () => void markNews(ref, since, attempt + 1));
    }
  }

  /** A row from the cache is read-only until the HQ is heard again, so somebody has to ask it. */
  function noticeCached(summary: ConversationSummary): void {
    if (summary.offline && get().gatewayOnline) offline.markOffline();
  }

  async function readSummary(ref: ConversationRef): Promise<void> {
    const summary = await chat.chatGetConversation(ref);
    if (summary && summary.status !== "deleted") inner.reconcile(summary);
  }

  const actions = {
    loadConversations() {
      firstPage += 1;
      const done = readFirstPage(firstPage);
      reading = done.catch(() => {});
      return done;
    },

    async loadMoreConversations() {
      const { nextConversationCursor } = get();
      if (nextConversationCursor === null || reading) return;
      const request = firstPage;
      try {
        const page = await readPage(nextConversationCursor);
        if (request !== firstPage) return;
        set((state) => ({
          conversations: mergeConversations(state.conversations, page.items),
          ...withRunsSettled(state, page.items),
          ...listingOf(page),
          // Only a first page makes all rows writable again.
          gatewayOnline: state.gatewayOnline && page.gatewayOnline,
        }));
        offline.afterPage();
      } catch (error) {
        if (request !== firstPage) return;
        inner.handleApiError(error);
        throw error;
      }
    },

    async ensureConversation(ref) {
      const row = get().conversations.find((summary) => sameConversation(summary, ref));
      if (row && row.status !== "deleted") return row;
      if (row) inner.purgeConversation(ref);
      try {
        const summary = await chat.chatGetConversation(ref);
        if (summary && summary.status !== "deleted") {
          inner.upsertConversation(summary);
          return summary;
        }
        inner.purgeConversation(ref);
        return null;
      } catch (error) {
        if (mobileError(error)?.code !== "not_found") {
          inner.handleApiError(error);
          throw error;
        }
        inner.purgeConversation(ref);
        return null;
      }
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      async whenFirstPageRead() {
        while (reading) await reading;
      },

      upsertConversation(summary) {
        set(({ conversations }) => ({
          conversations: mergeConversations(conversations, [summary]),
        }));
        noticeCached(summary);
      },

      reconcile(summary) {
        if (inner.isGone(conversationKey(summary))) return;
        lookBehindQuietRuns([summary]);
        reopenRestored([summary]);
        set((state) => ({
          conversations: mergeConversations(state.conversations, [summary]),
          unreadConversations: withRunsEndedUnread(state, [summary]),
          ...withRunsSettled(state, [summary]),
          projections: withSummary(state, summary),
        }));
        noticeCached(summary);
      },

      refreshSummary: (ref) =>
        readSurely(`summary of ${ref.id}`, () => readSummary(ref)).catch(() => {}),
      readSurely,

      adoptConflict(ref, error) {
        const conflict = mobileError(error);
        const current = conflict?.details?.current;
        if (conflict?.code !== "revision_conflict" || !isRecord(current)) return null;
        const row = get().conversations.find((summary) => sameConversation(summary, ref));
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
 * The chats that the user has open but the first page doesn't reach: without its row nothing can be
 * written in a chat. And those that came or changed while it was read, which may have moved them onto
 * it. They stay in the list, and the HQ is asked for each by itself.
 */
function missingOnes(
  { conversations, openTabKeys, conversationOwnersByConversation }: ChatStore,
  { items, nextCursor }: ConversationListResult,
  before: ReadonlyMap<ConversationKey, number>,
): readonly ConversationSummary[] {
  const listed = new Set(items.map(conversationKey));
  return conversations.filter((row) => {
    const key = conversationKey(row);
    const isOpen = openTabKeys.includes(key) || key in conversationOwnersByConversation;
    const isNews = before.get(key) !== row.revision;
    return !listed.has(key) && (isNews || (isOpen && nextCursor !== null));
  });
}

/** A reply with something in it, or one that failed. */
const isNews = ({ status, content }: ConversationMessage): boolean =>
  content.type === "assistant" &&
  (status === "failed" ||
    !isQuietReply(
      content.events.map(({ type, text }) => (type === "text_delta" ? text : "")).join(""),
    ));

/**
 * What the later pages have brought stays, where this one still leads to it: its last chat is as it
 * was. Otherwise more has changed than a page holds, and the chats between are missing.
 */
function olderOnes(
  { conversations, conversationListGeneration, gatewayOnline }: ChatStore,
  page: ConversationListResult,
): readonly ConversationSummary[] | null {
  const last = page.items.at(-1);
  const known = last && conversations.find((row) => sameConversation(row, last));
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
  { projections }: ChatStore,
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
