import { inThousands } from "../../chat-state/subagent-words.ts";
import { cx } from "../../ui/cx.ts";
import type { ContextStatus } from "./context-usage.ts";

/** How full the agent's memory of the conversation is. */
export function ContextChip({
  tokensUsed,
  threshold,
  percent,
  isLoading,
}: ContextStatus & { isLoading: boolean }) {
  return (
    <span
      title={`Context: ${tokensUsed.toLocaleString()} / ${threshold.toLocaleString()} tokens before compaction`}
      className={cx(
        "shrink-0 px-1.5 whitespace-nowrap font-mono text-micro @max-[24rem]:hidden",
        isLoading ? "invisible" : tone(percent),
      )}
    >
      ctx{" "}
      <span className="@max-[44rem]:hidden">
        {inThousands(tokensUsed)}/{inThousands(threshold)} (
      </span>
      {percent}%<span className="@max-[44rem]:hidden">)</span>
    </span>
  );
}

function tone(percent: number): string {
  if (percent >= 95) return "text-bad";
  if (percent >= 80) return "text-warn";
  return percent >= 60 ? "text-accent" : "text-ink-faint";
}
