import { useNavigate } from "@tanstack/react-router";
import { useMemo } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { refFor } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";

interface OpenChat {
  open(chat: ConversationSummary): void;
  start(agentId: string): void;
}

/** A mounted chat screen is told through its store, any other screen gives way to it. */
export function useOpenChat(): OpenChat {
  const navigate = useNavigate();
  return useMemo(
    () => ({
      open(chat) {
        const { mainChatSurfaceActive, selectConversation } = useChatStore.getState();
        if (mainChatSurfaceActive) {
          // The store keeps and shows its own failures.
          selectConversation(refFor(chat)).catch(() => {});
        } else {
          const { agentId, id: conversationId, origin } = chat;
          navigate({ to: "/chat", search: { agentId, conversationId, origin } });
        }
      },
      start(agentId) {
        const store = useChatStore.getState();
        if (store.mainChatSurfaceActive) {
          store.createConversation(agentId, store.reserveMainChatSelection()).catch(() => {});
        } else {
          navigate({ to: "/chat", search: { agentId } });
        }
      },
    }),
    [navigate],
  );
}
