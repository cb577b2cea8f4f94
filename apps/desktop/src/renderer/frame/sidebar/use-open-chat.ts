import { useRouter } from "@tanstack/react-router";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { showChat } from "../../chat-state/show-chat.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";

/** A mounted chat screen is told through its store, any other screen gives way to it. */
export function useOpenChat() {
  const router = useRouter();
  /** A chat screen that is being left is still mounted: the later click brings it back. */
  const stay = () => {
    if (router.latestLocation.pathname !== "/chat") {
      router.navigate({ to: "/chat", search: { agentId: "" } });
    }
  };
  return {
    open(chat: ConversationSummary): void {
      if (useChatStore.getState().mainChatSurfaceActive) {
        showChat(chat.id);
        stay();
      } else {
        const { agentId, id: conversationId, origin } = chat;
        router.navigate({ to: "/chat", search: { agentId, conversationId, origin } });
      }
    },
    start(agentId: string): void {
      const store = useChatStore.getState();
      if (store.mainChatSurfaceActive) {
        store.createConversation(agentId).catch(() => {});
        stay();
      } else {
        router.navigate({ to: "/chat", search: { agentId } });
      }
    },
  };
}
