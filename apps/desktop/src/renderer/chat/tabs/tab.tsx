import { X } from "lucide-react";
import { memo, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { type ConversationSummary, UNTITLED } from "../../../shared/conversations.ts";
import { isLocked } from "../../chat-state/chat-store/writable.ts";
import { showChat } from "../../chat-state/show-chat.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { currentAgentName, useAgentsStore } from "../../hq-state/agents-store.ts";
import { cx } from "../../ui/cx.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { UnreadDot } from "../../ui/unread-dot.tsx";
import { dotted } from "../../words/dotted.ts";
import { NOT_SENT, useHoldsReturned } from "../outbox/outbox.ts";
import { TitleField } from "../title-field.tsx";

interface TabProps {
  id: string;
  chat: ConversationSummary;
  isSelected: boolean;
  /** How many stand before the selected one; those of older chats come later than the others. */
  tabsBefore: number;
}

/** Most stay as they are when the list changes, and there may be hundreds. */
export const Tab = memo(function Tab({ id, chat, isSelected, tabsBefore }: TabProps) {
  const [isRenaming, setRenaming] = useState(false);
  const key = chat.id;
  // Until it has a title of its own, only its agent tells it from other new ones.
  const agentName = useAgentsStore((state) => currentAgentName(state, chat));
  const name = (chat.title === UNTITLED && agentName) || chat.title;
  const isUnread = useChatStore((state) => state.unreadConversations.has(key));
  const holdsReturned = useHoldsReturned(key);
  const locked = useChatStore((state) => isLocked(chat, state.gatewayOnline));
  const tab = useRef<HTMLDivElement>(null);

  const endRenaming = () => {
    flushSync(() => setRenaming(false));
    focusIfLost(tab.current?.querySelector<HTMLElement>("[role=tab]"));
  };

  // Also in a narrower window or beside a wider sidebar, which leave it no room where it stands.
  useEffect(() => {
    const own = tab.current;
    if (!isSelected || !own?.parentElement) return;
    const room = new ResizeObserver(() => scrollToTab(own));
    room.observe(own.parentElement);
    return () => room.disconnect();
  }, [isSelected]);
  const lastTabsBefore = useRef(0);
  useEffect(() => {
    // Not for one that is closed: the next one to close would go from under the pointer.
    if (tabsBefore > lastTabsBefore.current) scrollToTab(tab.current);
    lastTabsBefore.current = tabsBefore;
  }, [tabsBefore]);

  return (
    <div
      ref={tab}
      data-row
      className={cx(
        "relative flex h-8 max-w-52 flex-1 items-center rounded-control transition-colors duration-100",
        isSelected
          ? "min-w-40 bg-overlay text-ink"
          : "min-w-24 bg-panel text-ink-muted hover:bg-hover hover:text-ink",
      )}
    >
      {isRenaming ? (
        <TitleField
          chat={chat}
          label={`Rename ${chat.title}`}
          onClose={endRenaming}
          className="mx-1 flex-1"
        />
      ) : (
        <>
          <button
            id={id}
            type="button"
            role="tab"
            aria-selected={isSelected}
            title={dotted(chat.title, agentName, holdsReturned && NOT_SENT)}
            // The browser leaves one that is cut where it is. Under the pointer none may move.
            onFocus={({ target }) => target.matches(":focus-visible") && scrollToTab(target)}
            onClick={() => showChat(chat.id)}
            onDoubleClick={() => !locked && setRenaming(true)}
            onKeyDown={({ key: pressed }) => pressed === "F2" && !locked && setRenaming(true)}
            className={cx(
              "flex h-full min-w-0 flex-1 items-center gap-2 rounded-control pl-3 text-left",
              isSelected ? "pr-8" : "pr-3 row-active:pr-8",
            )}
          >
            {isUnread && <UnreadDot />}
            <span className="truncate">{name}</span>
          </button>
          <IconButton
            label={`Close ${name}`}
            tooltip={null}
            size="small"
            data-in-a-row
            onClick={({ detail: clicks }) => {
              if (clicks > 0) leaveRoom(tab.current);
              useChatStore.getState().closeTab(key);
            }}
            className={cx("absolute right-1", !isSelected && "opacity-0 row-active:opacity-100")}
          >
            <X />
          </IconButton>
        </>
      )}
    </div>
  );
});

/**
 * Until the pointer leaves them, the others keep their width: the next cross comes to lie under it. That
 * of the last one does so as they get wider.
 */
function leaveRoom(tab: HTMLElement | null): void {
  const strip = tab?.parentElement;
  if (!tab?.nextElementSibling || !strip) return;
  const { paddingRight, columnGap } = getComputedStyle(strip);
  const room = [paddingRight, columnGap].map(Number.parseFloat).concat(tab.offsetWidth);
  strip.style.paddingRight = `${room.reduce((sum, part) => sum + part)}px`;
}

const scrollToTab = (tab: Element | null): void =>
  tab?.scrollIntoView({ inline: "nearest", block: "nearest" });
