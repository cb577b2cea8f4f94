/*
 * Shows numbered file text with its numbers set apart from the code. The numbers are split off
 * first, the bare code is coloured as a whole, and the two are put together again by line index.
 */
import { memo, useMemo } from "react";
import { type BunchedProps, Bunches } from "../bunches.tsx";
import { CodeRow, CodeTokens, Lines, useCodeLines } from "../code/code-text.tsx";
import type { CodeLine } from "../code/tokens.ts";

interface NumberedLine {
  readonly number: string | undefined;
  readonly tokens: CodeLine;
}

/** A file's text whose lines begin with their numbers. */
export function SourceCode({
  content,
  language,
}: {
  content: string;
  language?: string | undefined;
}) {
  const written = useMemo(() => content.split("\n").map(withoutNumber), [content]);
  // Joined into one text, so that what spans several lines, such as a block comment, can be
  // coloured as such.
  const coloured = useCodeLines({ code: written.map(({ code }) => code).join("\n"), language });
  const lines = useMemo(
    () => coloured.map((tokens, index) => ({ number: written[index]?.number, tokens })),
    [written, coloured],
  );
  return (
    <pre className="max-h-96 overflow-auto font-mono text-small leading-5">
      <Bunches items={lines} View={Line} Box={Lines} />
    </pre>
  );
}

/**
 * The number can't be selected, so copying takes the code alone.
 */
const Line = memo(({ item: { number, tokens } }: BunchedProps<NumberedLine>) => (
  <CodeRow>
    {number !== undefined && (
      <span className="mr-4 inline-block min-w-8 select-none text-right text-ink-faint">
        {number}
      </span>
    )}
    <CodeTokens tokens={tokens} />
  </CodeRow>
));

function withoutNumber(line: string) {
  // "  12|let a;" gives the number "12|" and the code "let a;", while a tab after the number is
  // trimmed away. A line without a number is all code.
  const [prefix = ""] = /^\s*\d+[\t|]/.exec(line) ?? [];
  return { number: prefix.trim() || undefined, code: line.slice(prefix.length) };
}
