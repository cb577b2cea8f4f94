import type { ChatState } from "../chat-state/chat-store/state.ts";
import { type ConversationKey, keyOrNull } from "../chat-state/conversation-keys.ts";

const COMING = "gateway:next-with-";

export const nextChatWith = (agentId: string): ConversationKey => `${COMING}${agentId}`;

export const agentOfComing = (key: ConversationKey): string => key.slice(COMING.length);

/** Whether the key stands for a chat that the HQ hasn't made yet. */
export const isComing = (key: ConversationKey): boolean => key.startsWith(COMING);

/** A new chat was asked for, and the HQ is still making it: what is typed now is meant for that one. */
export const comingChatKey = ({
  comingChat,
  mainChatSelectionGeneration,
}: ChatState): ConversationKey | null =>
  comingChat?.reservation === mainChatSelectionGeneration ? nextChatWith(comingChat.agentId) : null;

/** The last chat stays selected until the HQ has made the next one, but it isn't on show any more. */
export const shownChatKey = (state: ChatState): ConversationKey | null =>
  comingChatKey(state) === null ? keyOrNull(state.selectedConversationRef) : null;
