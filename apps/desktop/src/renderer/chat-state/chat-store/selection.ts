import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { forgetDrafts } from "../../drafts/drafts.ts";
import { withoutMember } from "../../lib/without.ts";
import { type ConversationKey, draftOwner, refOf } from "../conversation-keys.ts";
import { holdsWords } from "../unsent.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { noEntries, withEntries } from "./conversation-records.ts";
import type { ChatActions, ChatState, KnownChat } from "./state.ts";
import { knownChat } from "./summaries.ts";
import { noteRead } from "./unread.ts";

/** On the way to another chat the last one is on show for less. */
const GLANCE_MS = 300;

/** Which conversation the chat screen shows, its tabs, and what takes the place of one that goes. */
export function selection(context: ChatContext) {
  const { chat: bridge, get, set, after, leaving, inner } = context;
  const gone = new Set<ConversationKey>();
  /** Tells one showing of the chat screen from the next, which may begin before it ends. */
  let surface = 0;

  const hold = (key: ConversationKey) => get().openConversation(key, "main-chat");
  const release = (key: ConversationKey) => get().closeConversation(key, "main-chat");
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

  /** Another chat may have taken the place of the selected one, with sub-agents of its own. */
  function followSelectionSwitch({ selectedKey, mainChatSurfaceActive }: ChatState) {
    const next = get().selectedKey;
    if (next === selectedKey) return;
    inner.clearSubagents();
    get().refreshSubagents().catch(ignoreFailure);
    if (next && mainChatSurfaceActive) hold(next).catch(ignoreFailure);
  }

  const actions = {
    reserveMainChatSelection() {
      set({ mainChatSelectionGeneration: get().mainChatSelectionGeneration + 1 });
      return get().mainChatSelectionGeneration;
    },

    async selectConversation(key, reservation = get().reserveMainChatSelection()) {
      const isCurrent = () => reservation === get().mainChatSelectionGeneration;
      const fail = (selectionFailure: string) => {
        if (isCurrent()) set({ comingChat: null, selectionFailure });
      };
      const conversation = await get()
        .ensureConversation(key)
        .catch((error) => {
          fail(`Could not open the chat. ${ipcErrorMessage(error)}`);
          throw error;
        });
      if (!conversation) fail("Conversation not found");
      if (!conversation || !isCurrent()) return;
      const previous = get().selectedKey;
      const isSame = previous === key;
      if (!isSame) inner.clearSubagents();
      set((state) => ({
        selectedKey: key,
        comingChat: null,
        openTabKeys: state.openTabKeys.includes(key)
          ? state.openTabKeys
          : [...state.openTabKeys, key],
        unreadConversations: withoutMember(state.unreadConversations, key),
        selectionFailure: null,
      }));
      await Promise.all([
        get().refreshSubagents(),
        ...(get().mainChatSurfaceActive
          ? [hold(key), previous && !isSame && release(previous)]
          : []),
      ]);
    },

    retainMainChatSurface() {
      const own = changeSurface(true);
      const { selectedKey: selected, mainChatSelectionGeneration: generation } = get();
      if (selected) {
        hold(selected).catch(ignoreFailure);
        // Nobody has heard of them since the screen went, or the start.
        get().refreshSubagents().catch(ignoreFailure);
        // What has ended in it while the user was on another screen is read now.
        if (get().unreadConversations.has(selected)) {
          after(GLANCE_MS, () => {
            if (get().mainChatSelectionGeneration === generation) noteRead(context, selected);
          });
        }
      }
      return () => {
        if (surface !== own) return;
        changeSurface(false);
        const last = get().selectedKey;
        if (last) release(last).catch(ignoreFailure);
      };
    },

    dismissSelectionFailure: () => set({ selectionFailure: null }),

    closeTab(key) {
      const before = get();
      set(withoutTab(before, key));
      // Only the selected chat is held for the screen.
      release(key).catch(ignoreFailure);
      followSelectionSwitch(before);
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      purgeConversation(key) {
        const before = get();
        const isLinked = key in before.projections && inner.isHeld(key);
        const isOwn = leaving.has(key);
        const chat = knownChat(before, key);
        // Another chat takes its place, and the user is told why.
        const isTold = key === before.selectedKey && !isOwn;
        const selectionFailure = isTold ? deletedElsewhere(key, chat) : before.selectionFailure;

        gone.add(key);
        inner.cancelReopen(key);
        inner.clearConnectionIssueFor(key);
        set((state) => ({
          lastRemoval: { key, chat, isOwn },
          selectionFailure,
          conversations: state.conversations.filter(({ id }) => id !== key),
          ...withoutTab(state, key),
          unreadConversations: withoutMember(state.unreadConversations, key),
          ...withEntries(state, key, noEntries),
        }));
        forgetDrafts((owner) => owner === draftOwner(key));
        if (isLinked) bridge.chatUnsubscribeConversation(refOf(key)).catch(ignoreFailure);
        followSelectionSwitch(before);
      },

      isGone: (key) => gone.has(key),
    } satisfies Partial<InnerOperations>,
  };
}

function deletedElsewhere(key: ConversationKey, chat: KnownChat | undefined): string {
  const name = chat?.title ? `“${chat.title}”` : "The last chat";
  const words =
    holdsWords(key) && chat
      ? ` Your unsent message is kept for your next chat with ${chat.agentName}.`
      : "";
  return `${name} was deleted elsewhere.${words}`;
}

/**
 * The tabs without one. When that was selected, the tab that moves into its place is, or the new last
 * tab. It only fills the gap: what the user has chosen already and is still on its way takes over from it.
 */
function withoutTab(
  { selectedKey, openTabKeys: before }: ChatState,
  removed: ConversationKey,
): Pick<ChatState, "selectedKey" | "openTabKeys"> {
  const openTabKeys = before.filter((tab) => tab !== removed);
  if (selectedKey !== removed) return { openTabKeys, selectedKey };
  const place = before.indexOf(removed);
  const next = place < 0 ? undefined : openTabKeys[Math.min(place, openTabKeys.length - 1)];
  return { openTabKeys, selectedKey: next ?? null };
}
