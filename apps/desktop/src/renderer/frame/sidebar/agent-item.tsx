import { SquarePen } from "lucide-react";
import { memo, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { agentWorkLine, goalToTell } from "../../chat-state/agent-work-line.ts";
import { takesNewConversations } from "../../chat-state/chat-store/summaries.ts";
import { isAtWork, splitArchived } from "../../chat-state/chats-by-agent.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { agentStatusLabel, isActiveAgent } from "../../hq-state/agents-store.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { Chevron } from "../../ui/chevron.tsx";
import { cx } from "../../ui/cx.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { UnreadDot } from "../../ui/unread-dot.tsx";
import { AgentChats } from "./agent-chats.tsx";
import { toggleAgentView, useAgentView } from "./agent-views.ts";
import { useFocusWhenAsked } from "./focus-next.ts";
import { useHasUnread } from "./use-has-unread.ts";
import { useOpenChat } from "./use-open-chat.ts";
import { useUnfoldedInView } from "./use-scroll-into-view.ts";

interface AgentItemProps {
  agent: AgentRecord;
  chats: readonly ConversationSummary[];
  /** None unless the selected chat is one of this agent's. */
  selectedKey: ConversationKey | null;
  archiveSupported: boolean;
}

export const AgentItem = memo(function AgentItem({
  agent,
  chats,
  selectedKey,
  archiveSupported,
}: AgentItemProps) {
  const { open } = useAgentView(agent.id);
  const canStart = useCanStartChat(agent);
  const { start } = useOpenChat();
  const row = useFocusWhenAsked(agent.id);
  useUnfoldedInView(row, open);
  // As in the rows of chats: hundreds of buttons that nobody sees would hold up the start.
  const [visited, setVisited] = useState(false);
  const visit = () => setVisited(true);

  const { active, archived } = splitArchived(chats);
  const isOn = isActiveAgent(agent);
  // Asked with every refresh of the work, so that the line follows the time as well. The HQ leaves
  // out the routines and goals of a disabled agent.
  const line = useWorkStore(({ byAgent }) =>
    isOn ? agentWorkLine(chats, byAgent[agent.id]) : null,
  );
  const isPursuing = isOn && goalToTell(chats)?.status === "active";
  // Its chats say it themselves where they can be seen.
  const hidesUnread = useHasUnread(active) && !open;
  const showsWorking = active.some(isAtWork) && !isPursuing;

  return (
    <>
      <div data-row className="relative">
        <button
          ref={row}
          type="button"
          aria-expanded={open}
          onClick={() => toggleAgentView(agent.id, "open")}
          onPointerOver={visit}
          onFocus={visit}
          className={cx(
            "flex min-h-9 w-full items-center gap-2 rounded-control py-1.5 pr-2 pl-1.5 text-left hover:bg-hover",
            canStart && "row-active:pr-9",
            selectedKey && !open && "in-data-shows-chat:bg-accent-soft",
          )}
        >
          <Chevron />
          <AgentDot agent={agent} />
          <span className="min-w-0 flex-1">
            <span
              className={cx("block truncate", hidesUnread ? "font-semibold" : "font-medium")}
              title={agent.name}
            >
              {agent.name}
            </span>
            {line && <span className="block truncate text-ink-faint text-small">{line}</span>}
          </span>
          {showsWorking && (
            <span
              className={cx("shrink-0 text-accent text-small", canStart && "row-active:sr-only")}
            >
              Working
            </span>
          )}
          {hidesUnread && <UnreadDot />}
        </button>
        {visited && canStart && (
          <IconButton
            label={`New chat with ${agent.name}`}
            tooltip="New chat"
            size="small"
            onClick={() => start(agent.id)}
            className="absolute top-1.5 right-1 opacity-0 row-active:opacity-100"
          >
            <SquarePen />
          </IconButton>
        )}
      </div>
      {open && (
        <AgentChats
          agent={agent}
          active={active}
          archived={archived}
          selectedKey={selectedKey}
          archiveSupported={archiveSupported}
          onStart={canStart ? () => start(agent.id) : undefined}
        />
      )}
    </>
  );
});

function AgentDot({ agent }: { agent: AgentRecord }) {
  const active = isActiveAgent(agent);
  return (
    <span className={cx("size-1.5 shrink-0 rounded-full", active ? "bg-good" : "bg-bad")}>
      {!active && <span className="sr-only">({agentStatusLabel(agent).toLowerCase()})</span>}
    </span>
  );
}

function useCanStartChat(agent: AgentRecord): boolean {
  return useChatStore(takesNewConversations) && isActiveAgent(agent);
}
