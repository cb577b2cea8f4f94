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
  const { code, withNumbers } = useMemo(() => withoutNumbers(content), [content]);
  const lines = withNumbers(useCodeLines({ code, language }));
  return (
    <pre className="max-h-96 overflow-auto font-mono text-small leading-5">
      <Bunches items={lines} View={Line} Box={Lines} />
    </pre>
  );
}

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

function withoutNumbers(content: string) {
  const lines = content.split("\n").map((line) => {
    const prefix = /^\s*\d+[\t|]/.exec(line)?.[0] ?? "";
    return { number: prefix.trim() || undefined, code: line.slice(prefix.length) };
  });
  let last: readonly NumberedLine[] = [];
  return {
    code: lines.map(({ code }) => code).join("\n"),
    /** A line whose colours stay the same is the same object. */
    withNumbers(coloured: readonly CodeLine[]): readonly NumberedLine[] {
      last = coloured.map((tokens, index) => {
        const known = last[index];
        return known?.tokens === tokens ? known : { number: lines[index]?.number, tokens };
      });
      return last;
    },
  };
}
