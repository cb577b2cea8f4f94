import { create } from "zustand";
import { type ChatActions, type ChatStore, initialChatState } from "./chat-store/state.ts";

/** The page's one chat store. */
export const useChatStore = create<ChatStore>()(() => ({
  ...initialChatState,
  ...({} as ChatActions),
}));
