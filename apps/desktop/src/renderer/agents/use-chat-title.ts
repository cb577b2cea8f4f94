import { useChatStore } from "../chat-state/use-chat-store.ts";

/** Undefined for a chat that the page hasn't listed. */
export const useChatTitle = (conversationId: string | null | undefined): string | undefined =>
  useChatStore(({ conversations }) => conversations.find(({ id }) => id === conversationId)?.title);
