import { cx } from "../../ui/cx.ts";

/** Where the agent's memory of the conversation was condensed. */
export function CompactionDivider({ overflow }: { overflow: boolean }) {
  return (
    <div
      className={cx(
        "flex items-center gap-3 text-small before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line",
        overflow ? "text-bad" : "text-ink-faint",
      )}
    >
      {overflow ? "Context compacted (overflow)" : "Context compacted"}
    </div>
  );
}
