import type { ConversationRef } from "../../../shared/conversations.ts";
import { forgetDrafts } from "../../hq-state/drafts.ts";
import { chatFailureSentence } from "../chat-errors.ts";
import {
  type ConversationKey,
  conversationKey,
  conversationRefFromKey,
  draftOwner,
  keyOrNull,
  sameConversation,
} from "../conversation-keys.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { noEntries, withEntries } from "./conversation-records.ts";
import type { ChatActions, ChatState } from "./state.ts";

/** Which conversation the chat screen shows, its tabs, and what takes the place of one that goes. */
export function selection(context: ChatContext) {
  const { chat, get, set, inner } = context;
  const gone = new Set<ConversationKey>();
  /** Tells one showing of the chat screen from the next, which may begin before it ends. */
  let surface = 0;

  const hold = (ref: ConversationRef) => get().openConversation(ref, "main-chat");
  const release = (ref: ConversationRef) => get().closeConversation(ref, "main-chat");
  const ignoreFailure = () => {};

  /** The chat screen comes or goes, and with it ends every selection that is under way. */
  function changeSurface(mainChatSurfaceActive: boolean): number {
    surface += 1;
    set(({ mainChatSelectionGeneration }) => ({
      mainChatSurfaceActive,
      mainChatSelectionGeneration: mainChatSelectionGeneration + 1,
    }));
    return surface;
  }

  const withTab = (tabs: readonly ConversationKey[], key: ConversationKey) =>
    tabs.includes(key) ? tabs : [...tabs, key];

  const actions = {
    reserveMainChatSelection() {
      set({ mainChatSelectionGeneration: get().mainChatSelectionGeneration + 1 });
      return get().mainChatSelectionGeneration;
    },

    async selectConversation(ref, reservation = get().reserveMainChatSelection()) {
      const isCurrent = () => reservation === get().mainChatSelectionGeneration;
      const fail = (selectionFailure: string) => {
        if (isCurrent()) set({ comingChat: null, selectionFailure });
      };
      const conversation = await get()
        .ensureConversation(ref)
        .catch((error) => {
          fail(`Could not open the chat. ${chatFailureSentence(error)}`);
          throw error;
        });
      if (!conversation) fail("Conversation not found");
      if (!conversation || !isCurrent()) return;
      const key = conversationKey(ref);
      const previous = get().selectedConversationRef;
      const isSame = keyOrNull(previous) === key;
      if (!isSame) inner.clearSubagents();
      set((state) => ({
        selectedConversationRef: ref,
        comingChat: null,
        openTabKeys: withTab(state.openTabKeys, key),
        unreadConversations: withoutMember(state.unreadConversations, key),
        conversationError: null,
        selectionFailure: null,
      }));
      await Promise.all([
        get().refreshSubagents(),
        ...(get().mainChatSurfaceActive
          ? [hold(ref), previous && !isSame && release(previous)]
          : []),
      ]);
    },

    retainMainChatSurface() {
      const own = changeSurface(true);
      const { selectedConversationRef: selected } = get();
      if (selected) {
        hold(selected).catch(ignoreFailure);
        // Nobody has heard of them since the screen went, or the start.
        get().refreshSubagents().catch(ignoreFailure);
      }
      return () => {
        if (surface !== own) return;
        changeSurface(false);
        const last = get().selectedConversationRef;
        if (last) release(last).catch(ignoreFailure);
      };
    },

    dismissSelectionFailure: () => set({ selectionFailure: null }),

    openTab(ref) {
      set(({ openTabKeys }) => ({ openTabKeys: withTab(openTabKeys, conversationKey(ref)) }));
    },

    closeTab(key) {
      const before = get();
      const openTabKeys = before.openTabKeys.filter((tab) => tab !== key);
      const next = selectedAfterRemoval(before, key, openTabKeys);
      set({ openTabKeys, selectedConversationRef: next });
      inner.followSelectionSwitch(before.selectedConversationRef);
      if (!before.mainChatSurfaceActive || next === before.selectedConversationRef) return;
      release(conversationRefFromKey(key)).catch(ignoreFailure);
      if (next) hold(next).catch(ignoreFailure);
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      purgeConversation(ref) {
        const key = conversationKey(ref);
        const before = get();
        const openTabKeys = before.openTabKeys.filter((tab) => tab !== key);
        const next = selectedAfterRemoval(before, key, openTabKeys);
        const isLinked = key in before.projections && inner.isHeld(key);

        gone.add(key);
        inner.cancelReopen(key);
        inner.clearConnectionIssueFor(key);
        forgetDrafts((owner) => owner === draftOwner(key));
        set((state) => ({
          conversations: state.conversations.filter((summary) => !sameConversation(summary, ref)),
          selectedConversationRef: next,
          openTabKeys,
          unreadConversations: withoutMember(state.unreadConversations, key),
          ...withEntries(state, key, noEntries),
        }));
        inner.followSelectionSwitch(before.selectedConversationRef);
        if (isLinked) chat.chatUnsubscribeConversation(ref).catch(ignoreFailure);
        const isReplaced = next !== before.selectedConversationRef;
        if (next && isReplaced && before.mainChatSurfaceActive) hold(next).catch(ignoreFailure);
      },

      isGone: (key) => gone.has(key),

      followSelectionSwitch(previous) {
        if (keyOrNull(previous) === keyOrNull(get().selectedConversationRef)) return;
        inner.clearSubagents();
        get().refreshSubagents().catch(ignoreFailure);
      },
    } satisfies Partial<InnerOperations>,
  };
}

/**
 * The tab that moves into the place of the removed one, or the new last tab. It only fills the gap:
 * what the user has chosen already and is still on its way takes over from it.
 */
function selectedAfterRemoval(
  {
    selectedConversationRef,
    openTabKeys,
  }: Pick<ChatState, "selectedConversationRef" | "openTabKeys">,
  removed: ConversationKey,
  remaining: readonly ConversationKey[],
): ConversationRef | null {
  if (keyOrNull(selectedConversationRef) !== removed) return selectedConversationRef;
  const place = openTabKeys.indexOf(removed);
  const next = place < 0 ? undefined : remaining[Math.min(place, remaining.length - 1)];
  return next === undefined ? null : conversationRefFromKey(next);
}

const withoutMember = <T>(set: ReadonlySet<T>, member: T): ReadonlySet<T> =>
  set.has(member) ? set.difference(new Set([member])) : set;
