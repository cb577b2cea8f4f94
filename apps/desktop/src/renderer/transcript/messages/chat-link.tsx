import type { ReactNode } from "react";
import { showChat } from "../../chat-state/show-chat.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";

interface ChatLinkProps {
  conversationId: string;
  fallbackTitle?: string;
  children?: ReactNode;
}

/** Opens another chat, by its title or by a word of the row's own. */
export function ChatLink({ conversationId, fallbackTitle, children }: ChatLinkProps) {
  const chat = useChatStore(({ conversations }) =>
    conversations.find(({ id }) => id === conversationId),
  );
  const title = chat?.title.trim() || fallbackTitle || "a chat";
  if (chat?.status === "deleted") {
    return (
      <span>
        {children ?? title} <span className="text-ink-faint">(deleted)</span>
      </span>
    );
  }
  return (
    <>
      <button
        type="button"
        title={children ? `Open “${title}”` : "Open this chat"}
        onClick={() => showChat(conversationId)}
        className="text-start font-medium text-ink hover:underline"
      >
        {children ?? title}
      </button>
      {chat?.status === "archived" && <span className="text-ink-faint"> · archived</span>}
    </>
  );
}
