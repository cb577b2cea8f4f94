import { useEffect } from "react";
import { rowOf } from "./chat-store/summaries.ts";
import { hqConversation } from "./conversation-keys.ts";
import { useChatStore } from "./use-chat-store.ts";

/** Reads those of the chats that the list doesn't reach, so that they can be called by their titles. */
export function useChatsAtHand(ids: readonly (string | null | undefined)[]): void {
  const missing = useChatStore((state) =>
    state.gatewayOnline
      ? ids.filter((id) => id && !rowOf(state, hqConversation(id))).join(" ")
      : "",
  );
  useEffect(() => {
    if (!missing) return;
    const chats = missing.split(" ").map(hqConversation);
    useChatStore
      .getState()
      .findChats(chats)
      .catch(() => {});
  }, [missing]);
}
