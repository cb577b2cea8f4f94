import { createContext, memo, type ReactNode, use, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type GrowingCode, highlightGrowing } from "./growing-code.ts";
import type { CodeLine, CodeTone } from "./highlight.ts";

const tones: Readonly<Record<CodeTone, string | undefined>> = {
  comment: "text-ink-faint italic",
  keyword: "text-code-keyword",
  string: "text-code-string",
  value: "text-code-value",
  name: "text-code-name",
  type: "text-code-type",
  plain: "text-ink",
};

/** The code within is still being written. */
export const CodeIsGrowing = createContext(false);

/** Code as it is, in colour where its language is known. */
export function HighlightedCode({
  code,
  language,
}: {
  code: string;
  language?: string | undefined;
}) {
  const [highlight] = useState(createHighlighter);
  const isGrowing = use(CodeIsGrowing);
  const lines = useMemo(
    () => highlight(code, language, isGrowing),
    [highlight, code, language, isGrowing],
  );
  if (!lines) return code;
  return lines.map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: lines are told apart by their number
    <Line key={index} line={line} />
  ));
}

const Line = memo(({ line }: { line: CodeLine }) => (
  <CodeRow>
    <CodeTokens tokens={line} />
  </CodeRow>
));

/**
 * A line as a box of its own: the browser doesn't lay out the lines above again when the code grows.
 * The break fills an empty line, also in what is copied, and shows nowhere else.
 */
export const CodeRow = ({ className, children }: { className?: string; children: ReactNode }) => (
  <span className={cx("block", className)}>
    {children}
    {"\n"}
  </span>
);

export function CodeTokens({ tokens }: { tokens: CodeLine }) {
  return tokens.map(({ text, tone }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: tokens have nothing but their place
    <span key={index} className={tone && tones[tone]}>
      {text}
    </span>
  ));
}

function createHighlighter() {
  let last: GrowingCode | undefined;
  return (code: string, language: string | undefined, isGrowing: boolean) => {
    // Only the whole code tells every colour for sure.
    last = highlightGrowing(code, language, isGrowing ? last : undefined);
    return last.lines;
  };
}
