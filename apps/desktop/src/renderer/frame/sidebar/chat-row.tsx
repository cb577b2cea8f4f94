import { Target } from "lucide-react";
import { memo } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { archiveBlockReason, canRestore } from "../../chat-state/archive.ts";
import { conversationKey, refFor } from "../../chat-state/conversation-keys.ts";
import { isUnfinishedGoal } from "../../chat-state/goal-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useWorkStore } from "../../chat-state/work-store.ts";
import { cx } from "../../ui/cx.ts";
import { ChatRowActions } from "./chat-row-actions.tsx";
import { archiveChat, restoreChat, useChatRows } from "./chat-rows.ts";
import { archivedLine, isRunning } from "./chats-by-agent.ts";
import { RenameField } from "./rename-field.tsx";
import { RowStrips } from "./row-strips.tsx";
import { useOpenChat } from "./use-open-chat.ts";
import { useScrollIntoView } from "./use-scroll-into-view.ts";

interface ChatRowProps {
  chat: ConversationSummary;
  selected: boolean;
  archiveSupported: boolean;
}

export const ChatRow = memo(function ChatRow({ chat, selected, archiveSupported }: ChatRowProps) {
  const key = conversationKey(chat);
  const archived = chat.status === "archived";
  const { open } = useOpenChat();
  const renaming = useChatRows((rows) => rows.renaming === key);
  const deleting = useChatRows((rows) => rows.deleting === key);
  const error = useChatRows((rows) => rows.errors[key] ?? null);
  const unread = useChatStore((state) => !archived && state.unreadConversations.has(key));
  const hasPendingWakeUp = useWorkStore(({ byAgent }) =>
    (byAgent[chat.agentId]?.routines ?? []).some(
      ({ purpose, state, conversationId }) =>
        purpose === "wake" && state === "active" && conversationId === chat.id,
    ),
  );
  const row = useScrollIntoView<HTMLLIElement>(selected);

  const rename = (typed: string) => {
    closeNameField();
    const title = typed.trim();
    if (!title || title === chat.title) return;
    // The chat store tells what went wrong.
    useChatStore
      .getState()
      .renameConversation(refFor(chat), title)
      .catch(() => {});
  };
  const remove = () => {
    useChatRows.setState({ deleting: null });
    useChatStore
      .getState()
      .deleteConversation(refFor(chat))
      .catch(() => {});
  };

  return (
    <li ref={row}>
      {renaming ? (
        <RenameField title={chat.title} onSave={rename} onCancel={closeNameField} />
      ) : (
        <div data-row className="relative">
          <button
            type="button"
            title={chat.title}
            aria-current={selected ? "page" : undefined}
            onClick={() => open(chat)}
            className={cx(
              "flex min-h-8 w-full items-center gap-2 rounded-control px-2 py-1 text-left transition-colors duration-100 row-active:pr-15",
              selected ? "bg-accent-soft text-ink" : "text-ink-muted hover:bg-hover hover:text-ink",
              archived && !selected && "opacity-60",
            )}
          >
            <ChatTitle chat={chat} unread={unread} />
            {!archived && <ChatMarks chat={chat} unread={unread} />}
          </button>
          <ChatRowActions
            title={chat.title}
            archive={
              archiveSupported && !archived
                ? {
                    blocked: archiveBlockReason(chat, { hasPendingWakeUp }),
                    run: (source) => archiveChat(chat, source),
                  }
                : undefined
            }
            restore={
              archiveSupported && canRestore(chat)
                ? (source) => restoreChat(chat, source)
                : undefined
            }
            onRename={archived ? undefined : () => useChatRows.setState({ renaming: key })}
            onDelete={() => useChatRows.setState({ deleting: key })}
          />
        </div>
      )}
      <RowStrips
        title={chat.title}
        deleting={deleting}
        error={error}
        onConfirmDelete={remove}
        onCancelDelete={() => useChatRows.setState({ deleting: null })}
      />
    </li>
  );
});

const closeNameField = () => useChatRows.setState({ renaming: null });

function ChatTitle({ chat, unread }: { chat: ConversationSummary; unread: boolean }) {
  const detail =
    chat.status === "archived" ? archivedLine(chat.archivedAt) : unread && chat.lastMessagePreview;
  return (
    <span className="min-w-0 flex-1">
      <span className={cx("block truncate", unread && "font-semibold text-ink")}>{chat.title}</span>
      {detail && <span className="block truncate text-ink-faint text-small">{detail}</span>}
    </span>
  );
}

function ChatMarks({ chat, unread }: { chat: ConversationSummary; unread: boolean }) {
  const running = isRunning(chat);
  const state = running ? "Working" : unread ? "Unread" : null;
  return (
    <span className="flex shrink-0 items-center gap-2 row-active:hidden">
      {chat.goal && isUnfinishedGoal(chat.goal) && (
        <span title="Has a goal">
          <Target aria-hidden="true" className="size-3.5 text-ink-faint" />
          <span className="sr-only">Has a goal</span>
        </span>
      )}
      {state && (
        <>
          <span
            aria-hidden="true"
            className={cx(
              "size-1.5 rounded-full",
              running ? "animate-breathe bg-accent" : "bg-ink",
            )}
          />
          <span className="sr-only">{state}</span>
        </>
      )}
    </span>
  );
}
