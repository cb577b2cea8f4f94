import type { ChatState } from "./chat-store/state.ts";
import type { ConversationKey } from "./conversation-keys.ts";

const COMING = "next-with-";

/** Stands for a chat that the HQ hasn't made yet. It names the request: two beginnings are two chats. */
export const comingKey = (agentId: string, requestId: string): ConversationKey =>
  `${COMING}${agentId} ${requestId}`;

export const isComing = (key: ConversationKey): boolean => key.startsWith(COMING);

/** An older version named only the agent. */
export const requestOf = (key: ConversationKey): readonly [agentId?: string, requestId?: string] =>
  isComing(key) ? (key.slice(COMING.length).split(" ") as [string, string?]) : [];

/** A new chat was asked for, and the HQ is still making it: what is typed now is meant for that one. */
export const comingChatKey = ({
  comingChat,
  mainChatSelectionGeneration,
}: ChatState): ConversationKey | null =>
  comingChat?.reservation === mainChatSelectionGeneration ? comingChat.key : null;

/** The last chat stays selected until the HQ has made the next one, but it isn't on show any more. */
export const shownChatKey = (state: ChatState): ConversationKey | null =>
  comingChatKey(state) === null ? state.selectedKey : null;

/** Only before the user's eyes a chat is read: not while they are at the office or in the settings. */
export const seenChatKey = (state: ChatState): ConversationKey | null =>
  state.mainChatSurfaceActive ? shownChatKey(state) : null;
