import { summaryOf } from "../chat-state/chat-store/summaries.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";

/** Undefined for a chat that the page hasn't listed. */
export const useChatTitle = (conversationId: string | null | undefined): string | undefined =>
  useChatStore((state) => (conversationId ? summaryOf(state, conversationId)?.title : undefined));
