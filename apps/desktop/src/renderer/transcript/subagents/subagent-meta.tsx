import { formatToolCount, subagentElapsedMs } from "../../chat-state/subagent-words.ts";
import { useNow } from "../../lib/use-now.ts";
import { formatElapsed } from "../../words/durations.ts";

interface SubagentMetaProps {
  toolCallCount: number;
  startedAt: string;
  endedAt: string | undefined;
  isRunning: boolean;
}

/** "2 tool uses · 14s". It counts by itself, so that nothing around it is drawn every second. */
export function SubagentMeta({ toolCallCount, startedAt, endedAt, isRunning }: SubagentMetaProps) {
  const now = useNow(isRunning && !endedAt && startedAt !== "");
  const elapsed = subagentElapsedMs(startedAt, endedAt, isRunning, now);
  return (
    <span className="shrink-0 text-ink-faint text-small tabular-nums">
      {formatToolCount(toolCallCount)}
      {elapsed !== null && ` · ${formatElapsed(elapsed)}`}
    </span>
  );
}
