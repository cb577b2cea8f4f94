/*
 * Draws a call's summary in one truncated line, as coloured tokens for a bash command and as plain
 * text for any other tool.
 */
import { useMemo } from "react";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { CodeTokens } from "../code/code-text.tsx";
import { useHighlighter } from "../code/use-highlighter.ts";

/** What a call is about, in one line. */
export function ToolSummary({ name, summary }: { name: string; summary: string }) {
  const isCommand = normalizeTool(name) === "bash";
  const highlighter = useHighlighter(isCommand);
  // Without a highlighter the command is a single uncoloured token, so its text doesn't wait for
  // the colours.
  const command = useMemo(
    () => isCommand && (highlighter?.highlightCommand(summary) ?? [{ text: summary }]),
    [isCommand, highlighter, summary],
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
