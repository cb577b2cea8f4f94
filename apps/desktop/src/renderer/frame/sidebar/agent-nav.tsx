import { Link } from "@tanstack/react-router";
import { Plus } from "lucide-react";
import { useEffect, useMemo, useRef } from "react";
import { rowOf } from "../../chat-state/chat-store/summaries.ts";
import { chatsByAgent } from "../../chat-state/chats-by-agent.ts";
import { shownChatKey } from "../../chat-state/coming-chat.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";
import { buttonClass } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { OVERFLOW_FADE, useOverflowFade } from "../../ui/overflow-fade.ts";
import { Tooltip } from "../../ui/tooltip.tsx";
import { AgentInitial } from "./agent-initial.tsx";
import { AgentItem } from "./agent-item.tsx";
import { AgentListState } from "./agent-list-state.tsx";
import { openSelectedAgent } from "./agent-views.ts";
import { useAgentWork } from "./use-agent-work.ts";

/** The agents with their chats; in the narrow sidebar one initial for each agent. */
export function AgentNav({ collapsed }: { collapsed: boolean }) {
  const agents = useAgentsStore((state) => state.agents);
  const conversations = useChatStore((state) => state.conversations);
  const selectedKey = useChatStore((state) => state.selectedKey);
  const shownKey = useChatStore(shownChatKey);
  const selectedAgent = selectedKey ? rowOf({ conversations }, selectedKey)?.agentId : undefined;
  const chats = useMemo(
    () => chatsByAgent(conversations, selectedKey),
    [conversations, selectedKey],
  );
  const archiveSupported = useHqCapability("chat-archive-v1");
  const list = useRef<HTMLUListElement>(null);
  const overflows = useOverflowFade(list);

  useAgentWork(list);
  useEffect(() => {
    if (selectedAgent) openSelectedAgent(selectedAgent);
  }, [selectedAgent]);

  return (
    <>
      {!collapsed && (
        <>
          <AgentNavHeader />
          <AgentListState />
        </>
      )}
      <ul
        ref={list}
        aria-label="Agents"
        data-overflow={overflows ? "more" : "end"}
        style={overflows ? OVERFLOW_FADE : undefined}
        className={cx(
          // A new scroll bar leaves the rows too wide for a moment, which would call for another one below.
          "shrink scroll-pb-5 overflow-x-hidden",
          // To find out whether it needs a scroll bar, the browser would lay out every row twice for
          // each change in one of them, as when the pointer passes over it.
          overflows ? "overflow-y-scroll" : "overflow-y-auto",
          // A scroll bar would push the initials out of line with the icons around them.
          collapsed ? "[scrollbar-width:none] flex flex-col items-center gap-1 py-1" : "px-2",
          // A shorter list would leave a gap below it.
          agents.length > 2 && "min-h-24",
        )}
      >
        {agents.map((agent) => (
          // It outlives a change between the two forms, so that the list and the focus keep their place.
          <li key={agent.id}>
            {collapsed ? (
              <AgentInitial
                agent={agent}
                chats={chats.get(agent.id) ?? noChats}
                selected={agent.id === selectedAgent}
              />
            ) : (
              <AgentItem
                agent={agent}
                chats={chats.get(agent.id) ?? noChats}
                selectedKey={agent.id === selectedAgent ? shownKey : null}
                archiveSupported={archiveSupported}
              />
            )}
          </li>
        ))}
      </ul>
    </>
  );
}

const noChats = [] as const;

function AgentNavHeader() {
  return (
    <div className="flex h-9 shrink-0 items-center pr-2 pl-4">
      <h2 className="flex-1 font-medium text-ink-faint text-small">Agents</h2>
      <Link to="/agents" className={buttonClass("quiet", "small")}>
        Manage
      </Link>
      <Tooltip text="Create agent">
        <Link to="/deploy" aria-label="Create agent" className={buttonClass("quiet", "small")}>
          <Plus className="size-4" />
        </Link>
      </Tooltip>
    </div>
  );
}
