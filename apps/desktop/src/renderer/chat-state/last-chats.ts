import { draftKey, keepDraft, readDraft } from "../drafts/drafts.ts";
import { isEqual } from "../lib/reuse.ts";
import type { KnownChat } from "./chat-store/state.ts";
import { newestChange } from "./chat-store/unread.ts";
import type { ConversationKey } from "./conversation-keys.ts";
import { chatsWithWords } from "./unsent.ts";
import { useChatStore } from "./use-chat-store.ts";

/** How the chats of an HQ were left; what ends from then on is unread. */
const NOTHING_LEFT = {
  tabs: [] as readonly ConversationKey[],
  chats: [] as readonly KnownChat[],
  selected: "",
  unread: [] as readonly ConversationKey[],
  heardUntil: "",
};

const leftKey = () => draftKey("hq", "chats");

/** An older version wrote before its id where a chat comes from. */
const idOf = (key: ConversationKey): ConversationKey => key.replace(/^gateway:/, "");

/** After a start, a reload or a change of HQ, before the chats are drawn. */
export function bringBackChats(): void {
  const { tabs, chats, selected, unread, heardUntil } = readDraft(leftKey(), NOTHING_LEFT);
  useChatStore.setState({
    openTabKeys: tabs.map(idOf),
    leftChats: chats,
    selectedKey: idOf(selected) || null,
    unreadConversations: new Set(unread.map(idOf)),
    heardUntil: heardUntil || null,
  });
}

useChatStore.subscribe((state, before) => {
  const { openTabKeys, selectedKey, unreadConversations, conversations } = state;
  const isSame =
    openTabKeys === before.openTabKeys &&
    selectedKey === before.selectedKey &&
    unreadConversations === before.unreadConversations &&
    conversations === before.conversations;
  // An HQ whose chats haven't been read yet has nothing to keep.
  if (isSame || state.heardUntil === null || state.conversationAuthority === "unresolved") return;
  const open = new Set([...openTabKeys, ...chatsWithWords()]);
  const left: typeof NOTHING_LEFT = {
    tabs: openTabKeys,
    chats: conversations
      .filter((chat) => open.has(chat.id))
      .map(({ id, agentId, agentName }) => ({ id, agentId, agentName })),
    selected: selectedKey ?? "",
    unread: [...unreadConversations],
    heardUntil: newestChange(conversations, state.heardUntil),
  };
  if (!isEqual(readDraft(leftKey(), NOTHING_LEFT), left)) keepDraft(leftKey(), left);
});
