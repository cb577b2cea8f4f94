import { createContext, memo, type ReactNode, use, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type BoxProps, BUNCH_SIZE, type BunchedProps, Bunches } from "../bunches.tsx";
import { type GrowingCode, highlightGrowing, type WrittenCode } from "./growing-code.ts";
import type { CodeLine, CodeTone } from "./tokens.ts";
import { type Highlighter, useHighlighter } from "./use-highlighter.ts";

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
  const highlighter = useHighlighter(Boolean(language));
  const isGrowing = use(CodeIsGrowing);
  const [read] = useState(createLineReader);
  const lines = useMemo(
    () => read(highlighter, { code, language, isGrowing }),
    [read, highlighter, code, language, isGrowing],
  );
  return <Bunches items={lines} View={Line} Box={Lines} />;
}

/** Lines that are out of sight are neither laid out nor painted; all bunches but the last are full. */
const Lines = ({ children }: BoxProps) => (
  <span className="block min-w-min not-last:[content-visibility:auto]" style={FULL_BUNCH}>
    {children}
  </span>
);
const FULL_BUNCH = { containIntrinsicSize: `auto none auto ${BUNCH_SIZE}lh` };

const Line = memo(({ item }: BunchedProps<CodeLine>) => (
  <CodeRow>
    <CodeTokens tokens={item} />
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

function createLineReader() {
  let last: GrowingCode | undefined;
  let lastHighlighter: Highlighter | undefined;
  return (highlighter: Highlighter | undefined, code: WrittenCode) => {
    const before = highlighter === lastHighlighter ? last : undefined;
    last = highlightGrowing(highlighter?.highlight, code, before);
    lastHighlighter = highlighter;
    return last.lines;
  };
}
