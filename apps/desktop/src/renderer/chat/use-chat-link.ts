import { useRouter, useSearch } from "@tanstack/react-router";
import { useEffect, useEffectEvent, useRef } from "react";
import { useChatStore } from "../chat-state/use-chat-store.ts";

/**
 * Opens the chat that the screen was entered for. From then on the address follows the chat on show,
 * so that a page that loads anew brings it back, and begins none for the second time.
 */
export function useChatLink(): void {
  const { agentId, conversationId } = useSearch({ from: "/chat" });
  const router = useRouter();

  const open = useEffectEvent(() => {
    const { selectedKey, unreadConversations, selectConversation, createConversation } =
      useChatStore.getState();
    if (conversationId) {
      // After a reload it was brought back already, and if it is gone, its tab goes by itself.
      const isBack = conversationId === selectedKey;
      if (isBack && !unreadConversations.has(conversationId)) return;
      selectConversation(conversationId).catch((failure) =>
        console.error("[Chat] Failed to open conversation from search:", failure),
      );
    } else if (agentId) {
      createConversation(agentId).catch((failure) =>
        console.error("[Chat] Failed to create conversation from search:", failure),
      );
    }
  });

  useEffect(() => {
    // A mount that is taken back at once, as development does, must not create a conversation.
    let isMounted = true;
    queueMicrotask(() => isMounted && open());
    return () => {
      isMounted = false;
    };
  }, []);

  const selected = useChatStore((state) => state.selectedKey);
  const wasSelected = useRef(false);
  useEffect(() => {
    if (!selected && !wasSelected.current) return;
    wasSelected.current = selected !== null;
    // The chat stays on show while the next screen loads, and must not call the user back from it.
    const { pathname, search } = router.latestLocation;
    if (pathname !== "/chat") return;
    // To go where one is would draw a screen that failed once more, which then comes here again.
    if (search.agentId === "" && search.conversationId === selected) return;
    const chat = selected && { conversationId: selected, origin: "gateway" as const };
    router.navigate({ to: "/chat", search: { agentId: "", ...chat }, replace: true });
  }, [selected, router]);
}
