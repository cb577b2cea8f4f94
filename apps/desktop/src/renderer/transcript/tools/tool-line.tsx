/*
 * Lays out a call's label, its summary and its outcome in a row. A bash summary is drawn as
 * coloured tokens, any other as plain text. While closed, each part is cut to its share of the
 * width; once open, the row wraps and the outcome is left out. Whether it is open is the caller's
 * to say, as nothing here keeps state.
 */
import { useMemo } from "react";
import { visibleText } from "../../../shared/visible-text.ts";
import { normalizeTool, toolLabel } from "../../chat-state/tool-names.ts";
import { cx } from "../../ui/cx.ts";
import { CodeTokens } from "../code/code-text.tsx";
import { useHighlighter } from "../code/use-highlighter.ts";

interface ToolLineProps {
  name: string;
  /** The connector whose tool it is. */
  namespace?: string;
  /**
   * One that holds an ellipsis counts as cut already and stays on a single line even when open.
   */
  summary: string;
  /** What it gave, in a few words. */
  outcome?: string;
  /**
   * Takes the faint colour off the outcome, which then inherits the colour around it.
   */
  isError?: boolean;
  /** Nothing is cut then: what has no room goes below. */
  isOpen?: boolean;
}

/** What a call is about, in one line. */
export function ToolLine({
  name,
  namespace = "",
  summary,
  outcome = "",
  isError = false,
  isOpen = false,
}: ToolLineProps) {
  const shown = useMemo(() => visibleText(summary), [summary]);
  const isCommand = normalizeTool(name) === "bash";
  // Called for every tool, since a hook can't be conditional; the argument tells whether colouring
  // is wanted.
  const highlighter = useHighlighter(isCommand);
  // False for other tools, which leads to the plain text below. A command without a highlighter
  // becomes one uncoloured token, so its text shows at once.
  const command = useMemo(
    () => isCommand && (highlighter?.highlightCommand(shown) ?? [{ text: shown }]),
    [isCommand, highlighter, shown],
  );
  const label = toolLabel(name);
  return (
    <span
      className={cx(
        "flex min-w-0 flex-1 items-baseline gap-x-2 text-start",
        isOpen && "wrap-anywhere flex-wrap",
      )}
    >
      <span
        title={label}
        className={
          isOpen
            ? "line-clamp-3 min-w-0"
            : cx("shrink-0 truncate", shown ? "max-w-1/2" : "max-w-2/3")
        }
      >
        {namespace && <span className="text-ink-muted">{namespace} · </span>}
        <span className="font-mono text-small">{label}</span>
      </span>
      {/* One that was cut stands whole in the details. */}
      <span
        className={cx(
          "min-w-0 grow text-ink-muted",
          isCommand && "font-mono text-small",
          isOpen && "basis-48",
          (!isOpen || summary.includes("…")) && "truncate",
        )}
      >
        {command ? <CodeTokens tokens={command} /> : shown}
      </span>
      {!isOpen && outcome && (
        <span
          className={cx(
            "max-w-1/3 shrink-0 truncate text-small @max-md:hidden",
            !isError && "text-ink-faint",
          )}
        >
          {outcome}
        </span>
      )}
    </span>
  );
}
