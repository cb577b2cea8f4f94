import { memo, type ReactNode, useMemo, useState } from "react";
import { reuseList } from "../../lib/reuse.ts";
import { cx } from "../../ui/cx.ts";
import { type BoxProps, BUNCH_SIZE, type BunchedProps, Bunches } from "../bunches.tsx";
import { LongText, PIECE_LENGTH } from "../long-text.tsx";
import type { CodeLine, CodeTone } from "./tokens.ts";
import { useHighlighter } from "./use-highlighter.ts";

const tones: Readonly<Record<CodeTone, string | undefined>> = {
  comment: "text-ink-faint italic",
  keyword: "text-code-keyword",
  string: "text-code-string",
  value: "text-code-value",
  name: "text-code-name",
  type: "text-code-type",
  removed: "text-bad",
  plain: "text-ink",
};

interface Code {
  code: string;
  language?: string | undefined;
}

/** Code as it is, in colour where its language is known. */
export const HighlightedCode = (code: Code) =>
  code.language ? <CodeLines {...code} /> : <LongText>{code.code}</LongText>;

const CodeLines = (code: Code) => <Bunches items={useCodeLines(code)} View={Line} Box={Lines} />;

/** A line that longer code leaves as it is stays the same object. */
export function useCodeLines({ code, language }: Code): readonly CodeLine[] {
  const highlighter = useHighlighter(Boolean(language));
  const [last] = useState<{ lines: readonly CodeLine[] }>({ lines: [] });
  return useMemo(() => {
    last.lines = reuseList(last.lines, highlighter?.highlight(code, language) ?? plainLines(code));
    return last.lines;
  }, [last, highlighter, code, language]);
}

const plainLines = (code: string): CodeLine[] =>
  code.split("\n").map((text) => (text ? [{ text }] : []));

/** Lines that are out of sight are neither laid out nor painted; all bunches but the last are full. */
export const Lines = ({ children }: BoxProps) => (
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
  return tokens.map(({ text, tone }, index) => {
    if (!tone && text.length <= PIECE_LENGTH) return text;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: tokens have nothing but their place
      <span key={index} className={cx(tone && tones[tone], LEFTWARDS.test(text) && ISOLATED)}>
        <LongText>{text}</LongText>
      </span>
    );
  });
}

/** Otherwise what stands between two such texts would belong to them, and they would swap places. */
const ISOLATED = "[unicode-bidi:isolate]";
const LEFTWARDS = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]|[\ud802\ud803\ud83a\ud83b]/;
