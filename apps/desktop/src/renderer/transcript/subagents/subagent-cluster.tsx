import { Users } from "lucide-react";
import { useShallow } from "zustand/react/shallow";
import { resolveSubagentStatus, type SubagentGroup } from "../../chat-state/subagent-groups.ts";
import { formatClusterSummary } from "../../chat-state/subagent-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { Chevron } from "../../ui/chevron.tsx";
import { cx } from "../../ui/cx.ts";
import { useCardPlace } from "./card-place.ts";
import { SubagentCard } from "./subagent-card.tsx";
import { SubagentDots } from "./subagent-status.tsx";

interface SubagentClusterProps {
  groups: readonly SubagentGroup[];
  isStreaming: boolean;
}

const HEADER = "flex h-6 w-full items-center gap-2 rounded-small text-ink-muted text-small";

/** Sub-agents that were started back to back. */
export function SubagentCluster({ groups, isStreaming }: SubagentClusterProps) {
  const { isSelected } = useCardPlace();
  const firstId = groups[0]?.subagentId ?? "";
  const hasHeader = groups.length > 1;
  const isCollapsed = useChatStore(
    ({ subagentUi }) => isSelected && hasHeader && subagentUi[firstId]?.groupCollapsed === true,
  );
  const entries = useChatStore(
    useShallow(({ subagents }) =>
      groups.map(({ subagentId }) =>
        isSelected ? subagents.find(({ id }) => id === subagentId) : undefined,
      ),
    ),
  );
  const workers = groups.map((group, index) => ({
    ...group,
    status: resolveSubagentStatus(group, entries[index]),
  }));
  const summary = (
    <>
      <Users aria-hidden="true" className="size-3.5 shrink-0" />
      {formatClusterSummary(workers)}
      <SubagentDots workers={workers} />
    </>
  );

  return (
    <div className="space-y-1.5">
      {hasHeader && !isSelected && <p className={HEADER}>{summary}</p>}
      {hasHeader && isSelected && (
        <button
          type="button"
          aria-expanded={!isCollapsed}
          onClick={() => useChatStore.getState().toggleSubagentGroup(firstId)}
          className={cx(HEADER, "hover:text-ink")}
        >
          {summary}
          <Chevron />
        </button>
      )}
      {!isCollapsed &&
        groups.map((group, index) => (
          <SubagentCard
            key={group.subagentId}
            group={group}
            entry={entries[index]}
            isStreaming={isStreaming}
          />
        ))}
    </div>
  );
}
