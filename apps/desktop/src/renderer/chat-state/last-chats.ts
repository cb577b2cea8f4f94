import { draftKey, keepDraft, readDraft } from "../hq-state/drafts.ts";
import { isEqual } from "../lib/reuse.ts";
import { newestChange } from "./chat-store/unread.ts";
import { type ConversationKey, conversationRefFromKey, keyOrNull } from "./conversation-keys.ts";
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
