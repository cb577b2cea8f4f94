import { createContext, memo, type ReactNode, use, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type BoxProps, BUNCH_SIZE, type BunchedProps, Bunches } from "../bunches.tsx";
import { LongText, PIECE_LENGTH } from "../long-text.tsx";
import { useSteps } from "../use-steps.ts";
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
  removed: "text-bad",
  plain: "text-ink",
};

/** The code within is still being written. */
export const CodeIsGrowing = createContext(false);

interface Code {
  code: string;
  language?: string | undefined;
}

/** Code as it is, in colour where its language is known. A long log has none, and is a text like others. */
export function HighlightedCode(code: Code) {
  const isWritten = use(CodeIsGrowing);
  const [isText] = useState(!isWritten && !code.language && code.code.length > PIECE_LENGTH);
  return isText ? <LongText>{code.code}</LongText> : <CodeLines {...code} />;
}

const CodeLines = (code: Code) => <Bunches items={useCodeLines(code)} View={Line} Box={Lines} />;

/** In characters: longer code comes in steps of this length, and is coloured as if it were being written. */
const STEP_LENGTH = 8_000;

/** The lines of a code, of a long one at first only those that are soon in sight. */
export function useCodeLines({ code, language }: Code): readonly CodeLine[] {
  const highlighter = useHighlighter(Boolean(language));
  const isWritten = use(CodeIsGrowing);
  const step = isWritten ? Number.POSITIVE_INFINITY : STEP_LENGTH;
  const end = code.indexOf("\n", useSteps(code.length, step, highlighter));
  const shown = end < 0 ? code : code.slice(0, end);
  const isGrowing = isWritten || code.length > STEP_LENGTH;
  const [read] = useState(createLineReader);
  return useMemo(
    () => read(highlighter, { code: shown, language, isGrowing }),
    [read, highlighter, shown, language, isGrowing],
  );
}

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
