import { type ReactNode, useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { olderChatsFailure } from "../../chat-state/chat-errors.ts";
import { hasMoreThanRecent, recentChats } from "../../chat-state/chats-by-agent.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { Chevron } from "../../ui/chevron.tsx";
import { toggleAgentView, useAgentView } from "./agent-views.ts";
import { ChatRow } from "./chat-row.tsx";
import { useChatRows } from "./chat-rows.ts";

interface AgentChatsProps {
  agent: AgentRecord;
  active: readonly ConversationSummary[];
  archived: readonly ConversationSummary[];
  selectedKey: ConversationKey | null;
  archiveSupported: boolean;
  /** None while no chat can be started with the agent. */
  onStart: (() => void) | undefined;
}

export function AgentChats({
  agent,
  active,
  archived,
  selectedKey,
  archiveSupported,
  onStart,
}: AgentChatsProps) {
  const { showsAll, showsArchived } = useAgentView(agent.id);
  const goesOn = useChatStore(({ nextConversationCursor, agentCursors }) =>
    nextConversationCursor === null ? null : agentCursors[agent.id],
  );
  const isListed = useChatStore((state) => state.conversationAuthority !== "unresolved");
  // A chat that others overtake must not take along what is open at its row.
  const open = useChatRows(
    useShallow(({ renaming, deleting, menu }) => [renaming, deleting, menu]),
  );
  const isWhole = goesOn === null;
  // Neither is said while the agent's chats are read.
  const hasOlder = typeof goesOn === "string";
  const noChats = isWhole ? "No chats yet." : hasOlder && "No recent chats.";
  const shortened = hasMoreThanRecent(active) && !showsAll;
  const count = (chats: readonly ConversationSummary[]) => `(${chats.length}${isWhole ? "" : "+"})`;

  useEffect(() => useChatStore.getState().followChatsOf(agent.id), [agent.id]);

  const rows = (chats: readonly ConversationSummary[]) =>
    chats.map((chat) => {
      const key = chat.id;
      return (
        <ChatRow
          key={key}
          chat={chat}
          selected={key === selectedKey}
          archiveSupported={archiveSupported}
        />
      );
    });

  return (
    <div className="mb-2 ml-3 border-line border-l pl-5.25">
      {active.length === 0 && (
        <p className="flex h-8 items-center gap-2 px-2 text-ink-faint text-small">
          {isListed ? noChats : "Chats have not loaded yet."}
          {isWhole && onStart && (
            <button
              type="button"
              onClick={onStart}
              className="rounded-small text-accent hover:underline"
            >
              New chat
            </button>
          )}
        </p>
      )}
      <ul aria-label={`Chats with ${agent.name}`}>
        {rows(shortened ? recentChats(active, [selectedKey, ...open]) : active)}
      </ul>
      {hasMoreThanRecent(active) && (
        <QuietRow onClick={() => toggleAgentView(agent.id, "showsAll")}>
          {showsAll ? "Show fewer" : `Show all ${count(active)}`}
        </QuietRow>
      )}
      {hasOlder && !shortened && (
        <QuietRow onClick={() => loadOlderChats(agent.id)}>Load older chats</QuietRow>
      )}
      {archived.length > 0 && (
        <>
          <QuietRow
            expanded={showsArchived}
            onClick={() => toggleAgentView(agent.id, "showsArchived")}
          >
            <Chevron />
            Archived {count(archived)}
          </QuietRow>
          {showsArchived && (
            <ul aria-label={`Archived chats with ${agent.name}`}>{rows(archived)}</ul>
          )}
        </>
      )}
    </div>
  );
}

function QuietRow({
  expanded,
  onClick,
  children,
}: {
  expanded?: boolean;
  onClick: () => void;
  children: ReactNode;
}) {
  return (
    <button
      type="button"
      aria-expanded={expanded}
      onClick={onClick}
      className="flex h-7 w-full items-center gap-1.5 rounded-control px-2 text-left text-ink-faint text-small hover:bg-hover hover:text-ink"
    >
      {children}
    </button>
  );
}

function loadOlderChats(agentId: string): void {
  useChatStore
    .getState()
    .loadOlderChatsOf(agentId)
    .catch((error) => useUndoToastStore.getState().show(olderChatsFailure(error)));
}
