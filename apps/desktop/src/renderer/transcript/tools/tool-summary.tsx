import { useMemo } from "react";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { CodeTokens } from "../code/code-text.tsx";
import { highlightCommand } from "../code/highlight.ts";

/** What a call is about, in one line. */
export function ToolSummary({ name, summary }: { name: string; summary: string }) {
  const command = useMemo(
    () => (normalizeTool(name) === "bash" ? highlightCommand(summary) : null),
    [name, summary],
  );
  return (
    <span className="min-w-0 flex-1 truncate text-left text-ink-muted">
      {command ? (
        <span className="font-mono text-small">
          <CodeTokens tokens={command} />
        </span>
      ) : (
        summary
      )}
    </span>
  );
}
