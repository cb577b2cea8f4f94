import { draftKey, keepDraft, readDraft } from "../hq-state/drafts.ts";
import { isEqual } from "../lib/reuse.ts";
import { isIdle } from "./chat-store/summaries.ts";
import { endsQuietly, newestChange } from "./chat-store/unread.ts";
import {
  type ConversationKey,
  conversationKey,
  conversationRefFromKey,
  keyOrNull,
} from "./conversation-keys.ts";
import { useChatStore } from "./use-chat-store.ts";

/** How the chats of an HQ were left; what ends from then on is unread. */
const NOTHING_LEFT = {
  tabs: [] as readonly ConversationKey[],
  selected: "",
  unread: [] as readonly ConversationKey[],
  heardUntil: "",
};

const leftKey = () => draftKey("hq", "chats");

/** After a start, a reload or a change of HQ, before the chats are drawn. */
export function bringBackChats(): void {
  const { tabs, selected, unread, heardUntil } = readDraft(leftKey(), NOTHING_LEFT);
  useChatStore.setState({
    openTabKeys: tabs,
    selectedConversationRef: selected ? conversationRefFromKey(selected) : null,
    unreadConversations: new Set(unread.filter((key) => key !== selected)),
    heardUntil: heardUntil || null,
  });
}

useChatStore.subscribe((state, before) => {
  const { openTabKeys, selectedConversationRef, unreadConversations, conversations } = state;
  const isSame =
    openTabKeys === before.openTabKeys &&
    selectedConversationRef === before.selectedConversationRef &&
    unreadConversations === before.unreadConversations &&
    conversations === before.conversations;
  // An HQ whose chats haven't been read yet has nothing to keep.
  if (isSame || state.heardUntil === null || state.conversationAuthority === "unresolved") return;
  const left: typeof NOTHING_LEFT = {
    tabs: openTabKeys,
    selected: keyOrNull(selectedConversationRef) ?? "",
    unread: [...unreadConversations],
    heardUntil: newestChange(conversations, state.heardUntil),
  };
  if (!isEqual(readDraft(leftKey(), NOTHING_LEFT), left)) keepDraft(leftKey(), left);
});

/** On the way to another chat the last one is on show for less. */
const GLANCE_MS = 300;

/** The selected chat, as far as it was read when its screen was left. */
let leftChat: { readonly key: ConversationKey; readonly seq: number } | null = null;
let shownAt = 0;

/**
 * A selected chat doesn't become unread, since its run ends before the user's eyes. Where they had
 * gone elsewhere it does, once another chat takes its place.
 */
useChatStore.subscribe((state, before) => {
  const { mainChatSurfaceActive: isShown, selectedConversationRef: selected } = state;
  if (isShown && !before.mainChatSurfaceActive) {
    shownAt = performance.now();
    setTimeout(forgetLeftChat, GLANCE_MS, state.mainChatSelectionGeneration);
  }
  if (selected && !isShown && before.mainChatSurfaceActive) {
    const key = conversationKey(selected);
    if (performance.now() - shownAt > GLANCE_MS) leftChat = null;
    leftChat ??= { key, seq: state.projections[key]?.lastAppliedSeq ?? 0 };
  }
  if (!leftChat || keyOrNull(selected) === leftChat.key) return;
  const { key, seq } = leftChat;
  leftChat = null;
  const row = state.conversations.find((chat) => conversationKey(chat) === key);
  if (!row || !isIdle(row) || row.lastSeq <= seq || endsQuietly(row)) return;
  useChatStore.setState(({ unreadConversations }) => ({
    unreadConversations: unreadConversations.union(new Set([key])),
  }));
});

/** Unless the user is on the way to another chat, which has claimed the selection by now. */
function forgetLeftChat(claim: number): void {
  if (useChatStore.getState().mainChatSelectionGeneration === claim) leftChat = null;
}
