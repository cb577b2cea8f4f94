import { cx } from "../../ui/cx.ts";
import { HighlightedCode } from "../code/code-text.tsx";

/** Code in its colours scrolls sideways; any other text wraps. */
export function CodeArea({ code, language }: { code: string; language?: string | undefined }) {
  return (
    <pre
      className={cx(
        "max-h-64 overflow-auto font-mono text-small leading-5",
        !language && "wrap-anywhere whitespace-pre-wrap",
      )}
    >
      <HighlightedCode code={code} language={language} />
    </pre>
  );
}
