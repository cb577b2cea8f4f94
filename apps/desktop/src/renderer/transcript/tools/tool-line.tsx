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
  summary: string;
  /** What it gave, in a few words. */
  outcome?: string;
  isError?: boolean;
  /** Nothing is cut then: what has no room goes below. */
  isOpen?: boolean;
}

/**
 * So many letters have room in a chat that is wide enough. To cut a text costs the browser work in every
 * frame, so only a narrower chat (`@max-xl`) cuts these lines too.
 */
const SHORT = /^[ -~]{0,60}$/;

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
  const highlighter = useHighlighter(isCommand);
  const command = useMemo(
    () => isCommand && (highlighter?.highlightCommand(shown) ?? [{ text: shown }]),
    [isCommand, highlighter, shown],
  );
  const label = toolLabel(name);
  const isShort = SHORT.test(namespace + label + shown + outcome);
  const cut = isShort ? "whitespace-nowrap @max-xl:truncate" : "truncate";
  return (
    <span
      className={cx(
        "flex min-w-0 flex-1 items-baseline gap-x-2 text-start",
        isOpen && "wrap-anywhere flex-wrap",
      )}
    >
      <span
        title={isShort ? undefined : label}
        className={
          isOpen ? "line-clamp-3 min-w-0" : cx("shrink-0", cut, shown ? "max-w-1/2" : "max-w-2/3")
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
          (!isOpen || summary.includes("…")) && cut,
        )}
      >
        {command ? <CodeTokens tokens={command} /> : shown}
      </span>
      {!isOpen && outcome && (
        <span
          className={cx(
            "shrink-0 text-small @max-md:hidden",
            isShort ? "@max-xl:max-w-1/3" : "max-w-1/3",
            cut,
            !isError && "text-ink-faint",
          )}
        >
          {outcome}
        </span>
      )}
    </span>
  );
}
