import type { ConversationRef } from "../../../shared/conversations.ts";
import { withoutKey } from "../../lib/without.ts";
import {
  type ConversationKey,
  conversationKey,
  conversationRefFromKey,
  keyOrNull,
  sameConversation,
} from "../conversation-keys.ts";
import type { ChatContext, Provides } from "./context.ts";
import type { ChatActions, ChatState, MainChatReservation } from "./state.ts";

type Actions = Pick<
  ChatActions,
  | "reserveMainChatSelection"
  | "selectConversation"
  | "retainMainChatSurface"
  | "dismissSelectionFailure"
  | "openTab"
  | "closeTab"
>;
type Inner = Provides<
  | "purgeConversation"
  | "purgeCountOf"
  | "currentReservation"
  | "isCurrentReservation"
  | "followSelectionSwitch"
>;

/** Which conversation the chat screen shows, its tabs, and what takes the place of one that goes. */
export function selection(context: ChatContext): { actions: Actions; inner: Inner } {
  const { chat, get, set, inner } = context;
  const purgeCounts = new Map<ConversationKey, number>();

  const hold = (ref: ConversationRef) => get().openConversation(ref, "main-chat");
  const release = (ref: ConversationRef) => get().closeConversation(ref, "main-chat");
  const ignoreFailure = () => {};

  const currentReservation = (): MainChatReservation => ({
    surfaceGeneration: get().mainChatSurfaceGeneration,
    selectionGeneration: get().mainChatSelectionGeneration,
  });
  const isCurrentReservation = (reservation: MainChatReservation) =>
    reservation.surfaceGeneration === get().mainChatSurfaceGeneration &&
    reservation.selectionGeneration === get().mainChatSelectionGeneration;

  /** A new generation for the screen, and with it for every selection that is under way. */
  function changeSurface(mainChatSurfaceActive: boolean): number {
    const generation = get().mainChatSurfaceGeneration + 1;
    set((state) => ({
      mainChatSurfaceActive,
      mainChatSurfaceGeneration: generation,
      mainChatSelectionGeneration: state.mainChatSelectionGeneration + 1,
    }));
    return generation;
  }

  const withTab = (tabs: readonly ConversationKey[], key: ConversationKey) =>
    tabs.includes(key) ? tabs : [...tabs, key];

  const actions: Actions = {
    reserveMainChatSelection() {
      set(({ mainChatSelectionGeneration }) => ({
        mainChatSelectionGeneration: mainChatSelectionGeneration + 1,
      }));
      return currentReservation();
    },

    async selectConversation(ref, reservation = actions.reserveMainChatSelection()) {
      const conversation = await get().ensureConversation(ref);
      if (!isCurrentReservation(reservation)) return;
      if (!conversation) {
        set({ selectionFailure: "Conversation not found" });
        return;
      }
      const key = conversationKey(ref);
      const previous = get().selectedConversationRef;
      const isSame = keyOrNull(previous) === key;
      if (!isSame) inner.clearSubagents();
      set((state) => ({
        selectedConversationRef: ref,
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
      const generation = changeSurface(true);
      const { selectedConversationRef: selected, subagentsRead } = get();
      if (selected) hold(selected).catch(ignoreFailure);
      // One from an earlier start was selected before there was an HQ to ask.
      if (selected && !subagentsRead) get().refreshSubagents().catch(ignoreFailure);
      return () => {
        if (get().mainChatSurfaceGeneration !== generation) return;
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
  };

  return {
    actions,
    inner: {
      purgeConversation(ref) {
        const key = conversationKey(ref);
        const before = get();
        const openTabKeys = before.openTabKeys.filter((tab) => tab !== key);
        const next = selectedAfterRemoval(before, key, openTabKeys);
        const isLinked = key in before.projections && inner.isHeld(key);

        purgeCounts.set(key, (purgeCounts.get(key) ?? 0) + 1);
        inner.cancelReopen(key);
        inner.clearConnectionIssueFor(key);
        set((state) => ({
          conversations: state.conversations.filter((summary) => !sameConversation(summary, ref)),
          selectedConversationRef: next,
          openTabKeys,
          unreadConversations: withoutMember(state.unreadConversations, key),
          openGenerationByConversation: {
            ...state.openGenerationByConversation,
            [key]: inner.generationOf(key) + 1,
          },
          ...withoutConversation(state, key),
        }));
        inner.followSelectionSwitch(before.selectedConversationRef);
        if (isLinked) chat.chatUnsubscribeConversation(ref).catch(ignoreFailure);
        const isReplaced = next !== before.selectedConversationRef;
        if (next && isReplaced && before.mainChatSurfaceActive) hold(next).catch(ignoreFailure);
      },

      purgeCountOf: (key) => purgeCounts.get(key) ?? 0,
      currentReservation,
      isCurrentReservation,

      followSelectionSwitch(previous) {
        if (keyOrNull(previous) === keyOrNull(get().selectedConversationRef)) return;
        inner.clearSubagents();
        get().refreshSubagents().catch(ignoreFailure);
      },
    },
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

/** Everything that the store keeps by conversation, but for the open generation: it only grows. */
function withoutConversation(state: ChatState, key: ConversationKey): Partial<ChatState> {
  return {
    localTurnIds: withoutKey(state.localTurnIds, key),
    sending: withoutKey(state.sending, key),
    browserSessions: withoutKey(state.browserSessions, key),
    openErrorByConversation: withoutKey(state.openErrorByConversation, key),
    projections: withoutKey(state.projections, key),
    subscribedConversations: withoutKey(state.subscribedConversations, key),
    openingPromiseByConversation: withoutKey(state.openingPromiseByConversation, key),
    projectionEpochByConversation: withoutKey(state.projectionEpochByConversation, key),
    conversationOwnersByConversation: withoutKey(state.conversationOwnersByConversation, key),
    ordinarySendIntentsByConversation: withoutKey(state.ordinarySendIntentsByConversation, key),
    pendingLegacyCommandsByConversation: withoutKey(state.pendingLegacyCommandsByConversation, key),
    commandIssuesByConversation: withoutKey(state.commandIssuesByConversation, key),
    answerAttemptsByConversation: withoutKey(state.answerAttemptsByConversation, key),
  };
}
