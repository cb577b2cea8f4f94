import { useMemo } from "react";
import { normalizeTool, toolLabel } from "../../chat-state/tool-names.ts";
import { cx } from "../../ui/cx.ts";
import { CodeTokens } from "../code/code-text.tsx";
import { useHighlighter } from "../code/use-highlighter.ts";

interface ToolSummaryProps {
  name: string;
  summary: string;
  /** It may take more lines than one. */
  wraps?: boolean;
}

/**
 * So many letters, with those of the tool's name, have room in all but the narrowest windows. To cut
 * a text costs the browser work in every frame, so only longer ones are cut everywhere.
 */
const SHORT = 46;

/** Connectors have tools with names of many words, which must leave room for the rest of the line. */
const LONG_NAME = 24;

export function ToolName({ name }: { name: string }) {
  const label = toolLabel(name);
  const isLong = label.length > LONG_NAME;
  return (
    <span
      title={isLong ? label : undefined}
      className={cx("font-mono text-small", isLong ? "truncate" : "shrink-0")}
    >
      {label}
    </span>
  );
}

/** What a call is about, in one line. */
export function ToolSummary({ name, summary, wraps = false }: ToolSummaryProps) {
  const isCommand = normalizeTool(name) === "bash";
  const highlighter = useHighlighter(isCommand);
  const command = useMemo(
    () => isCommand && (highlighter?.highlightCommand(summary) ?? [{ text: summary }]),
    [isCommand, highlighter, summary],
  );
  const isShort = name.length + summary.length <= SHORT && !summary.includes("\n");
  return (
    <span
      className={cx(
        "min-w-0 flex-1 text-left text-ink-muted",
        isCommand && "font-mono text-small",
        wraps || isShort ? "wrap-anywhere whitespace-pre-wrap" : "truncate",
        // It would be written letter below letter.
        !wraps && "max-sm:truncate",
      )}
    >
      {command ? <CodeTokens tokens={command} /> : summary}
    </span>
  );
}
