/*
 * Draws a diff as rows with a gutter, coloured code and a stronger tint on the part that changed.
 * diffLines reads the text, again whenever the diff, the path or the highlighter changes, and
 * Bunches draws the result through the memoised Line. Three tables keyed by the kind of line give
 * the classes for the row, its gutter and its changed part.
 */
import { memo, useMemo } from "react";
import { cx } from "../../ui/cx.ts";
import { type BunchedProps, Bunches } from "../bunches.tsx";
import { CodeRow, CodeTokens, Lines } from "../code/code-text.tsx";
import { detectLanguage } from "../code/languages.ts";
import { sliceTokens } from "../code/tokens.ts";
import { useHighlighter } from "../code/use-highlighter.ts";
import { type DiffLine, type DiffLineKind, diffLines } from "./diff-lines.ts";

const rows: Readonly<Record<DiffLineKind, string>> = {
  added: "bg-good/10",
  removed: "bg-bad/10",
  separator: "select-none text-ink-faint",
  context: "text-ink-muted",
};

const gutters: Readonly<Record<DiffLineKind, string>> = {
  added: "text-good",
  removed: "text-bad",
  separator: "",
  context: "text-ink-faint",
};

const changes: Readonly<Partial<Record<DiffLineKind, string>>> = {
  added: "rounded-small bg-good/30",
  removed: "rounded-small bg-bad/30",
};

export function DiffView({ diff, path }: { diff: string; path?: string | undefined }) {
  const highlighter = useHighlighter();
  // One newline at the end is dropped first, as splitting would make an empty last row of it.
  const lines = useMemo(
    () => diffLines(diff.replace(/\n$/, ""), detectLanguage(path), highlighter),
    [diff, path, highlighter],
  );
  return (
    <pre className="-mx-2.5 max-h-96 overflow-auto font-mono text-small leading-5">
      <div className="w-max min-w-full">
        <Bunches items={lines} View={Line} Box={Lines} />
      </div>
    </pre>
  );
}

/**
 * A separator has neither gutter nor code, so it gets a sign of its own.
 */
const Line = memo(({ item }: BunchedProps<DiffLine>) => (
  <CodeRow className={cx("px-2.5", rows[item.kind])}>
    {item.kind === "separator" ? "⋯" : <LineText {...item} />}
  </CodeRow>
));

function LineText({ kind, gutter, tokens, change }: DiffLine) {
  // With a change of [5, 8] the tokens are cut at 5 and 8: the middle piece gets the tint, and the
  // code's colours go on across the cuts.
  return (
    <>
      <span className={cx("select-none", gutters[kind])}>{gutter}</span>
      {change ? (
        <>
          <CodeTokens tokens={sliceTokens(tokens, 0, change[0])} />
          <span className={changes[kind]}>
            <CodeTokens tokens={sliceTokens(tokens, ...change)} />
          </span>
          <CodeTokens tokens={sliceTokens(tokens, change[1])} />
        </>
      ) : (
        <CodeTokens tokens={tokens} />
      )}
    </>
  );
}
