import { useSearch } from "@tanstack/react-router";
import { useEffect } from "react";
import { conversationKey, sameConversation } from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { Banner } from "../ui/banner.tsx";
import { EmptyState } from "../ui/empty-state.tsx";

/** The chat screen: it holds the selected conversation open and follows the route's parameters. */
export function Chat() {
  const search = useSearch({ from: "/chat" });
  const selected = useChatStore(({ selectedConversationRef: ref, conversations }) =>
    ref ? conversations.find((chat) => sameConversation(chat, ref)) : undefined,
  );
  const online = useChatStore((state) => state.gatewayOnline);

  useEffect(() => useChatStore.getState().retainMainChatSurface(), []);
  useEffect(() => {
    const store = useChatStore.getState();
    const { agentId, conversationId } = search;
    if (conversationId) {
      store.selectConversation({ id: conversationId, origin: "gateway" }).catch(() => {});
    } else if (agentId) {
      store.createConversation(agentId, store.reserveMainChatSelection()).catch(() => {});
    }
  }, [search]);

  return (
    <>
      {!online && selected && (
        <Banner tone="warn">HQ offline — cached conversations are read-only.</Banner>
      )}
      <EmptyState key={selected && conversationKey(selected)} title={selected?.title ?? "No chat"}>
        {selected ? selected.lastMessagePreview : "Choose a chat on the left."}
      </EmptyState>
    </>
  );
}
