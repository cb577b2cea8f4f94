import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { useUIStore } from "../../lib/ui-store.ts";
import { cx } from "../../ui/cx.ts";
import { Tooltip } from "../../ui/tooltip.tsx";
import { UnreadDot } from "../../ui/unread-dot.tsx";
import { openAgent } from "./agent-views.ts";
import { focusNext } from "./focus-next.ts";
import { useHasUnread } from "./use-has-unread.ts";
import { useScrollIntoView } from "./use-scroll-into-view.ts";

interface AgentInitialProps {
  agent: AgentRecord;
  chats: readonly ConversationSummary[];
  selected: boolean;
}

/** An agent in the narrow sidebar; it opens the wide one at its own place. */
export function AgentInitial({ agent, chats, selected }: AgentInitialProps) {
  const expandSidebar = useUIStore((state) => state.expandSidebar);
  const button = useScrollIntoView<HTMLButtonElement>(selected);
  const hasUnread = useHasUnread(chats);
  const open = () => {
    openAgent(agent.id);
    focusNext(agent.id);
    expandSidebar();
  };
  return (
    <Tooltip text={agent.name} side="right">
      <button
        ref={button}
        type="button"
        aria-label={hasUnread ? `${agent.name}, unread` : agent.name}
        aria-current={selected ? "true" : undefined}
        onClick={open}
        className={cx(
          "relative flex size-9 shrink-0 items-center justify-center rounded-control font-semibold transition-colors duration-100",
          selected ? "bg-accent-soft text-accent" : "text-ink-muted hover:bg-hover hover:text-ink",
        )}
      >
        {initial(agent.name)}
        {hasUnread && (
          <span className="absolute top-1 right-1">
            <UnreadDot />
          </span>
        )}
      </button>
    </Tooltip>
  );
}

/** A flag is written with two signs, and an accent may be one of its own. */
const FIRST_CHARACTER = /^(?:\p{RI}{2}|.\p{M}*)/u;

const initial = (name: string): string =>
  FIRST_CHARACTER.exec(name.trim())?.[0].toUpperCase() ?? "?";
