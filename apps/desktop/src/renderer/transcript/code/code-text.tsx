import { memo, useMemo, useState } from "react";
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

/** Code as it is, in colour where its language is known. */
export function CodeText({ code, language }: { code: string; language?: string | undefined }) {
  const [highlight] = useState(createHighlighter);
  const lines = useMemo(() => highlight(code, language), [highlight, code, language]);
  if (!lines) return code;
  return lines.map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: lines are told apart by their number
    <Line key={index} line={line} />
  ));
}

/** A box of its own: the browser doesn't lay out the lines above again when the code grows. */
const Line = memo(({ line }: { line: CodeLine }) => (
  <span className="block min-h-lh">
    <CodeTokens tokens={line} />
  </span>
));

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
  return (code: string, language: string | undefined) => {
    last = highlightGrowing(code, language, last);
    return last.lines;
  };
}
