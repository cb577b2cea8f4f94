import { MessagesSquare, Plus } from "lucide-react";
import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { UNTITLED } from "../../../shared/conversations.ts";
import { takesNewConversations } from "../../chat-state/chat-store/summaries.ts";
import { comingChatKey, isComing, requestOf, shownChatKey } from "../../chat-state/coming-chat.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { UnreadDot } from "../../ui/unread-dot.tsx";
import { isBack, NOT_SENT, useOutbox } from "../outbox/outbox.ts";
import { wheelSideways } from "../wheel-sideways.ts";
import { Tab } from "./tab.tsx";

interface TabBarProps {
  onBrowse: () => void;
  /** None while there is no agent to chat with. */
  onNewChat: (() => void) | null;
}

export function TabBar({ onBrowse, onNewChat }: TabBarProps) {
  const openTabKeys = useChatStore((state) => state.openTabKeys);
  const conversations = useChatStore((state) => state.conversations);
  // A tab whose chat the list doesn't have keeps its place, but there is nothing to draw.
  const chats = useMemo(() => {
    const rows = new Map(conversations.map((chat) => [chat.id, chat]));
    return openTabKeys.flatMap((key) => rows.get(key) ?? []);
  }, [openTabKeys, conversations]);
  const shownKey = useChatStore(shownChatKey);
  const canStart = useChatStore(takesNewConversations);
  const comingKey = useChatStore(comingChatKey);
  const unmade = useOutbox(useShallow(unmadeChats));

  return (
    <div className="flex h-12 shrink-0 items-center gap-1 border-line border-b pr-2">
      {/* The tabs belong to the list, the buttons that close them don't. */}
      <div role="tablist" aria-label="Open chats" aria-owns={chats.map(tabId).join(" ")} />
      <div
        onWheel={wheelSideways}
        onPointerLeave={({ currentTarget }) => currentTarget.style.removeProperty("padding-right")}
        className="[scrollbar-width:none] flex min-w-0 flex-1 scroll-px-3 gap-1 overflow-x-auto px-3 [mask-image:linear-gradient(to_right,transparent,black_0.75rem,black_calc(100%-0.75rem),transparent)]"
      >
        {chats.map((chat, index) => {
          const key = chat.id;
          const isSelected = key === shownKey;
          const tabsBefore = isSelected ? index : 0;
          return <Tab key={key} id={tabId(chat)} {...{ chat, isSelected, tabsBefore }} />;
        })}
        {unmade.map((key) => key !== comingKey && <UnmadeTab key={key} chatKey={key} />)}
      </div>
      <IconButton
        label="Browse conversations"
        tooltip="Browse conversations (⌘O)"
        onClick={onBrowse}
      >
        <MessagesSquare />
      </IconButton>
      <IconButton
        label="New conversation"
        tooltip="New conversation (⌘N)"
        disabled={!onNewChat || !canStart}
        onClick={() => onNewChat?.()}
      >
        <Plus />
      </IconButton>
    </div>
  );
}

/** Those with messages that came back before the HQ had made the chat, which stands in no list. */
const unmadeChats = (outbox: ReturnType<typeof useOutbox.getState>): ConversationKey[] =>
  Object.keys(outbox).filter((key) => isComing(key) && outbox[key]?.some(isBack));

function UnmadeTab({ chatKey }: { chatKey: ConversationKey }) {
  const [agentId] = requestOf(chatKey);
  const name = useAgentsStore((state) => state.agents.find(({ id }) => id === agentId)?.name);
  const show = () => {
    const reservation = useChatStore.getState().reserveMainChatSelection();
    useChatStore.setState({ comingChat: { key: chatKey, reservation, isRefused: true } });
  };
  return (
    <button
      type="button"
      title={NOT_SENT}
      onClick={show}
      className="flex h-8 min-w-24 max-w-52 flex-1 items-center gap-2 rounded-control bg-panel px-3 text-left text-ink-muted hover:bg-hover hover:text-ink"
    >
      <UnreadDot />
      <span className="truncate">{name ?? UNTITLED}</span>
    </button>
  );
}

const tabId = ({ id }: { readonly id: string }): string => `chat-tab-${id}`;
