import {
  type ConversationListResult,
  type ConversationSummary,
  EVERY_CONVERSATION,
} from "../../../shared/conversations.ts";
import { comingChatKey } from "../coming-chat.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import { agentLists } from "./agent-lists.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { createListing, endOf } from "./listing.ts";
import { createOfflineMode, isOffline } from "./offline.ts";
import type { ChatActions, ChatStore } from "./state.ts";
import { mergeConversations, rowOf } from "./summaries.ts";
import { newestChange } from "./unread.ts";

/** The list of conversations, the latest change first. */
export function lists(context: ChatContext) {
  const { get, inner } = context;
  const offline = createOfflineMode(context);
  const listing = createListing(context);
  const agents = agentLists(context, listing, noteAway);

  function noteAway(): void {
    if (get().gatewayOnline) offline.markOffline();
  }

  /** Counts first pages: an answer that belongs to an earlier one is dropped. */
  let firstPage = 0;
  let reading: Promise<void> | null = null;
  /** What the later pages have brought may be out of date. */
  let hasMissedNews = true;
  /** A new chat is asked for again by itself only once: each time an HQ may make another one. */
  let begunAgain: ConversationKey | null = null;

  async function readFirstPage(request: number): Promise<void> {
    const before = listing.revisions();
    try {
      const page = await listing.readPage();
      if (request !== firstPage) return;
      const isBack = isOffline(get()) && page.gatewayOnline;
      const leadsOn = !hasMissedNews && leadsToOlder(get(), page);
      const { conversations, heardUntil } = get();
      if (!leadsOn) {
        listing.beginAnew();
        agents.noteHeard(heardUntil && newestChange(conversations, heardUntil));
      }
      const end = endOf(page);
      listing.takeFirstPage(
        page,
        before,
        ({ agentId, updatedAt }) => updatedAt <= end && (leadsOn || agents.isFollowed(agentId)),
        (state) => ({
          heardUntil: page.gatewayOnline
            ? newestChange(page.items, state.heardUntil)
            : state.heardUntil,
          conversationListGeneration: state.conversationListGeneration + 1,
          ...listingOf(page),
          ...(leadsOn && { nextConversationCursor: state.nextConversationCursor }),
          ...(!leadsOn && page.gatewayOnline && { agentCursors: {} }),
          listFailure: null,
          ...(!hasLastingIssue(state, page) && { connectionIssue: null }),
          // What could not be opened while the HQ was away can be opened now.
          ...(isBack && { selectionFailure: null }),
        }),
      );
      hasMissedNews = !page.gatewayOnline;
      offline.afterFirstPage();
      if (isBack) {
        void inner.resumeOpenConversations();
        const state = get();
        const coming = comingChatKey(state);
        if (coming && coming !== begunAgain) {
          begunAgain = coming;
          state.makeConversation(coming).catch(() => {});
        }
      }
      if (page.gatewayOnline) inner.findOpenOnes();
      agents.readFollowed();
    } catch (error) {
      if (request !== firstPage) return;
      offline.afterFailedFirstPage(error);
      throw error;
    } finally {
      if (request === firstPage) reading = null;
    }
  }

  async function whenFirstPageRead(): Promise<void> {
    while (reading) await reading;
  }

  const actions = {
    ...agents.actions,

    loadConversations() {
      firstPage += 1;
      const done = readFirstPage(firstPage);
      reading = done.catch(() => {});
      return done;
    },

    async loadMoreConversations() {
      // Not by `whenFirstPageRead`: another reading may begin before that has answered.
      while (reading) await reading;
      const { nextConversationCursor } = get();
      if (nextConversationCursor === null) return;
      const request = firstPage;
      const page = await listing.readPage(nextConversationCursor).catch((error) => {
        if (request !== firstPage) return null;
        inner.handleApiError(error);
        throw error;
      });
      // The list has begun anew since, and may go on from elsewhere.
      if (!page || request !== firstPage) return get().loadMoreConversations();
      // Asked for twice, they have come already.
      if (get().nextConversationCursor !== nextConversationCursor) return;
      listing.takeOlder(page, (state) => ({
        ...listingOf(page),
        // Only a first page makes all rows writable again.
        gatewayOnline: state.gatewayOnline && page.gatewayOnline,
      }));
      offline.checkLater();
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      whenFirstPageRead,

      noteMissedNews() {
        hasMissedNews = true;
      },

      reconcile(...told) {
        const incoming = told.filter((summary) => !inner.isGone(summary.id));
        if (incoming.length === 0) return;
        listing.takeIn(incoming, (state) => ({
          conversations: mergeConversations(state.conversations, incoming),
          projections: incoming.reduce(withSummary, state.projections),
        }));
        // A row from the cache is read-only until the HQ is heard again, so somebody has to ask it.
        if (incoming.some((summary) => summary.offline)) noteAway();
      },

      handleApiError: offline.handleApiError,
    } satisfies Partial<InnerOperations>,
  };
}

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
    isOnline && nextCursor !== null && !!last && rowOf(state, last.id)?.updatedAt === last.updatedAt
  );
}

/** A list neither brings back a chat's lost link, nor the HQ when it came from the cache. */
function hasLastingIssue(state: ChatStore, page: ConversationListResult): boolean {
  if (!state.connectionIssue) return false;
  const key = state.connectionIssue.conversation.id;
  if (key === EVERY_CONVERSATION.id) return !page.gatewayOnline;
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
  const key = summary.id;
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
