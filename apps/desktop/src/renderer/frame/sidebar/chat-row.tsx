import { Target } from "lucide-react";
import { memo, useState } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { NOT_SENT, useHoldsReturned } from "../../chat/outbox/outbox.ts";
import { archivedLine, isAtWork, isPutAway, previewOf } from "../../chat-state/chats-by-agent.ts";
import { isUnfinishedGoal } from "../../chat-state/goal-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { cx } from "../../ui/cx.ts";
import { UnreadDot } from "../../ui/unread-dot.tsx";
import { ChatRowActions } from "./chat-row-actions.tsx";
import { useChatRows } from "./chat-rows.ts";
import { useFocusWhenAsked } from "./focus-next.ts";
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
  const key = chat.id;
  const archived = chat.status === "archived";
  const { open } = useOpenChat();
  const renaming = useChatRows((rows) => rows.renaming === key);
  const unread = useChatStore((state) => !isPutAway(chat) && state.unreadConversations.has(key));
  const row = useScrollIntoView<HTMLLIElement>(selected);
  const button = useFocusWhenAsked(key);
  // Hundreds of rows with buttons that nobody sees yet would make the list slow to open.
  // `onPointerEnter` would miss a pointer that was there before the row.
  const [visited, setVisited] = useState(false);
  const visit = () => setVisited(true);

  return (
    <li ref={row}>
      {renaming ? (
        <RenameField chat={chat} />
      ) : (
        <div data-row className="relative">
          <button
            ref={button}
            type="button"
            title={chat.title}
            aria-current={selected ? "page" : undefined}
            onClick={() => open(chat)}
            onPointerOver={visit}
            onFocus={visit}
            className={cx(
              "flex min-h-8 w-full items-center gap-2 rounded-control px-2 py-1 text-left transition-colors duration-100 hover:bg-hover hover:text-ink in-data-shows-chat:aria-[current=page]:bg-accent-soft aria-[current=page]:text-ink row-active:pr-15",
              archived ? "text-ink-faint" : "text-ink-muted",
            )}
          >
            <ChatTitle chat={chat} unread={unread} />
            {(!archived || unread) && <ChatMarks chat={chat} unread={unread} />}
          </button>
          {visited && <ChatRowActions chat={chat} archiveSupported={archiveSupported} />}
        </div>
      )}
      <RowStrips chat={chat} row={button} />
    </li>
  );
});

function ChatTitle({ chat, unread }: { chat: ConversationSummary; unread: boolean }) {
  const told = () =>
    chat.status === "archived" ? archivedLine(chat.archivedAt) : unread && previewOf(chat);
  const detail = useHoldsReturned(chat.id) ? NOT_SENT : told();
  return (
    <span className="min-w-0 flex-1">
      <span className={cx("block truncate", unread && "font-semibold text-ink")}>{chat.title}</span>
      {detail && <span className="block truncate text-ink-faint text-small">{detail}</span>}
    </span>
  );
}

/** A goal's target, and one dot: a chat that works may be unread as well. */
function ChatMarks({ chat, unread }: { chat: ConversationSummary; unread: boolean }) {
  return (
    <span className="flex shrink-0 items-center gap-2 row-active:sr-only">
      {chat.goal && isUnfinishedGoal(chat.goal) && (
        <span title="Has a goal">
          <Target aria-hidden="true" className="size-3.5 text-ink-faint" />
          <span className="sr-only">Has a goal</span>
        </span>
      )}
      {isAtWork(chat) ? (
        <span className="size-1.5 animate-breathe rounded-full bg-accent">
          <span className="sr-only">Working</span>
        </span>
      ) : (
        unread && <UnreadDot />
      )}
    </span>
  );
}
