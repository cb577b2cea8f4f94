/*
 * Draws a text through HighlightedCode in a box that scrolls once its height limit is reached.
 */
import { cx } from "../../ui/cx.ts";
import { HighlightedCode } from "../code/code-text.tsx";

interface CodeAreaProps {
  code: string;
  /**
   * Decides the layout as well: without it, long lines wrap and even long words are broken.
   */
  language?: string | undefined;
  className?: string;
}

/** Code in its colours scrolls sideways; any other text wraps. */
export function CodeArea({ code, language, className }: CodeAreaProps) {
  return (
    <pre
      className={cx(
        "max-h-64 overflow-auto font-mono text-small leading-5",
        !language && "wrap-anywhere whitespace-pre-wrap",
        className,
      )}
    >
      <HighlightedCode code={code} language={language} />
    </pre>
  );
}
