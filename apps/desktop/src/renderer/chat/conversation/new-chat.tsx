import type { ReactNode } from "react";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { late } from "../../lib/late.tsx";
import { Button } from "../../ui/button.tsx";
import { CHAT_COLUMN_CLASS } from "../../ui/chat-column.ts";
import { Notice } from "../../ui/notice.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { MessagesOnTheirWay } from "../late-parts.ts";
import { useOutgoing } from "../outbox/outbox.ts";
import { type SelectedChat, useAgentName } from "../selected-chat.ts";

/** The HQ is still making it, or has refused to; its strip has its room already. */
export function ComingChat({ chatKey }: { chatKey: ConversationKey }) {
  const isRefused = useChatStore((state) => state.comingChat?.isRefused);
  // A message that waits for it has it tried again, as soon as the HQ is there.
  const isTried = useOutgoing(chatKey).some(({ returned }) => returned === undefined);
  const { makeConversation } = useChatStore.getState();
  return (
    <>
      <div className="h-10 shrink-0 border-line border-b" />
      <UnopenedChat chatKey={chatKey}>
        {isRefused && !isTried ? (
          <Notice
            className="m-auto w-full max-w-sm"
            action={
              <Button size="small" onClick={() => makeConversation(chatKey).catch(() => {})}>
                Try again
              </Button>
            }
          >
            This chat has not started yet.
          </Notice>
        ) : (
          <p className="m-auto flex animate-appear-late items-center gap-2.5 p-8 text-ink-muted">
            <Spinner />
            Starting a new chat…
          </p>
        )}
      </UnopenedChat>
    </>
  );
}

interface UnopenedChatProps {
  chatKey: ConversationKey;
  /** What it waits for. */
  children: ReactNode;
}

/** The first messages stand where they will in the chat itself, below the room for older ones. */
export function UnopenedChat({ chatKey, children }: UnopenedChatProps) {
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-4 [scrollbar-gutter:stable_both-edges]">
      <div className={`${CHAT_COLUMN_CLASS} flex min-h-full flex-col pt-14`}>
        <MessagesOnTheirWay conversationKey={chatKey} />
        {children}
      </div>
    </div>
  );
}

/** The pictures come once the chat can be used. */
const AgentAtDesk = late(async () => (await import("../../pets/agent-at-desk.tsx")).AgentAtDesk);

/** A chat in which nobody has written yet. */
export function NewChat({ chat }: { chat: SelectedChat }) {
  const name = useAgentName(chat);
  return (
    <div className="m-auto flex animate-appear flex-col items-center gap-5 py-6 text-center">
      <div className="h-36">
        <AgentAtDesk agentId={chat.agentId} />
      </div>
      <p className="text-ink-muted text-title">
        {chat.isEditable && name ? `What can ${name} do for you?` : "No messages yet."}
      </p>
    </div>
  );
}
