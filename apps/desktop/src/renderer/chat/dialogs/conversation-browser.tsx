import { Pencil, Trash2 } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { useToastIfLeft } from "../../asking/use-refusal.ts";
import { deleteFailure, olderChatsFailure } from "../../chat-state/chat-errors.ts";
import { isUnusedConversation } from "../../chat-state/chat-store/summaries.ts";
import { isDeletable, isLocked } from "../../chat-state/chat-store/writable.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { showChat } from "../../chat-state/show-chat.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Question } from "../../ui/question.tsx";
import { dotted } from "../../words/dotted.ts";
import { NOT_SENT, useHoldsReturned } from "../outbox/outbox.ts";
import { TitleField } from "../title-field.tsx";
import { useChatList } from "../use-chat-list.ts";
import { SearchDialog, type SearchEntry } from "./search-dialog.tsx";

/** Finds, opens, renames and deletes any conversation; a search goes on through the older ones. */
export function ConversationBrowser({ onClose }: { onClose: () => void }) {
  const chats = useChatList();
  const tabs = new Set(useChatStore((state) => state.openTabKeys));
  const isOnline = useChatStore((state) => state.gatewayOnline);
  const isListed = useChatStore((state) => state.conversationAuthority !== "unresolved");
  const cursor = useChatStore((state) => state.nextConversationCursor);
  const hasMore = cursor !== null;
  const generation = useChatStore((state) => state.conversationListGeneration);
  const [isSearching, setSearching] = useState(false);
  const [open, setOpen] = useState<{ key: ConversationKey; what: "rename" | "delete" } | null>(
    null,
  );
  const [failure, setFailure] = useState<string | null>(null);
  /** What ends a search; it goes on whatever else fails here. */
  const [searchFailure, setSearchFailure] = useState<string | null>(null);

  const sayIfLeft = useToastIfLeft();
  const report = (sentence: string) => {
    setFailure(sentence);
    sayIfLeft(sentence);
  };

  const listed = chats.filter((chat) => !isUnusedConversation(chat) || tabs.has(chat.id));
  const loadMore = () => {
    setSearchFailure(null);
    useChatStore
      .getState()
      .loadMoreConversations()
      .catch((error) => setSearchFailure(olderChatsFailure(error)));
  };
  // With a new first page an HQ that has failed answers again.
  // biome-ignore lint/correctness/useExhaustiveDependencies: one page after the other
  useEffect(() => {
    if (isSearching && hasMore) loadMore();
  }, [isSearching, cursor, generation]);
  const entryFor = (chat: ConversationSummary): SearchEntry => {
    const key = chat.id;
    const begin = (what: "rename" | "delete") => {
      setOpen({ key, what });
      setFailure(null);
    };
    // While a change was on its way, another row may have been opened.
    const close = () => setOpen((now) => (now?.key === key ? null : now));
    const remove = () => {
      close();
      useChatStore
        .getState()
        .deleteConversation(key)
        .catch((error) => report(deleteFailure(error)));
    };
    return {
      key,
      texts: [chat.title, chat.agentName],
      content: <ChatLine chat={chat} isOpen={tabs.has(key)} />,
      actions: isDeletable(chat, isOnline) && (
        <>
          {!isLocked(chat, isOnline) && (
            <IconButton
              label={`Rename ${chat.title}`}
              tooltip="Rename"
              onClick={() => begin("rename")}
            >
              <Pencil />
            </IconButton>
          )}
          <IconButton
            label={`Delete ${chat.title}`}
            tooltip="Delete"
            onClick={() => begin("delete")}
          >
            <Trash2 />
          </IconButton>
        </>
      ),
      instead:
        open?.key === key &&
        (open.what === "rename" ? (
          <TitleField
            chat={chat}
            label={`Rename ${chat.title}`}
            onFailure={report}
            onClose={close}
            className="w-full"
          />
        ) : (
          <Question yes="Delete" onYes={remove} onNo={close}>
            Delete "{chat.title}"?
          </Question>
        )),
    };
  };

  return (
    <SearchDialog
      title="Conversations"
      placeholder="Search conversations…"
      hint="↑↓ to navigate · Enter to open · Esc to close"
      emptyText={isListed ? emptyText(hasMore, listed.length) : "Chats have not loaded yet."}
      entries={listed.map(entryFor)}
      onSearch={(text) => setSearching(text.trim() !== "")}
      onChoose={(key) => {
        onClose();
        showChat(key);
      }}
      onClose={onClose}
    >
      <FailureLine className="sticky -bottom-2 bg-raised px-3 py-2">
        {failure ?? searchFailure}
      </FailureLine>
      {hasMore && (
        <Button
          look="quiet"
          className="mt-1 w-full"
          busy={isSearching && !searchFailure}
          onClick={loadMore}
        >
          Load more conversations
        </Button>
      )}
    </SearchDialog>
  );
}

function emptyText(hasMore: boolean, listed: number): string {
  if (hasMore) return "Nothing to show on the pages loaded so far.";
  return listed === 0 ? "No conversations yet." : "No results.";
}

function ChatLine({ chat, isOpen }: { chat: ConversationSummary; isOpen: boolean }) {
  return (
    <>
      <span className="flex min-w-0 items-center gap-2">
        <span title={chat.title} className="truncate">
          {chat.title}
        </span>
        {isOpen && <Tag className="bg-accent-soft text-accent">open</Tag>}
        {chat.offline && <Tag>Cached</Tag>}
        {chat.status === "archived" && <Tag>Archived</Tag>}
      </span>
      <span className="truncate text-ink-faint text-small">
        {dotted(chat.agentName, useHoldsReturned(chat.id) && NOT_SENT)}
      </span>
    </>
  );
}

const Tag = ({ className, children }: { className?: string; children: ReactNode }) => (
  <span
    className={cx(
      "shrink-0 rounded-small px-1.5 text-micro",
      className ?? "bg-overlay text-ink-muted",
    )}
  >
    {children}
  </span>
);
