import { useEffect } from "react";
import { rowOf } from "./chat-store/summaries.ts";
import { useChatStore } from "./use-chat-store.ts";

/** Reads those of the chats that the list doesn't reach, so that they can be called by their titles. */
export function useChatsAtHand(ids: readonly (string | null | undefined)[]): void {
  const missing = useChatStore((state) =>
    state.gatewayOnline ? ids.filter((id) => id && !rowOf(state, id)).join(" ") : "",
  );
  useEffect(() => {
    if (!missing) return;
    const chats = missing.split(" ");
    useChatStore
      .getState()
      .findChats(chats)
      .catch(() => {});
  }, [missing]);
}
