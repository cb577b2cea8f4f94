import { useMemo } from "react";
import { CodeRow, CodeTokens } from "../code/code-text.tsx";
import { type Highlighter, useHighlighter } from "../code/use-highlighter.ts";

/** A file's text whose lines begin with their numbers. */
export function SourceCode({
  content,
  language,
}: {
  content: string;
  language?: string | undefined;
}) {
  const highlighter = useHighlighter(Boolean(language));
  const lines = useMemo(
    () => numberedLines(content, language, highlighter),
    [content, language, highlighter],
  );
  return (
    <pre className="max-h-96 overflow-auto font-mono text-small leading-5">
      {lines.map(({ number, tokens }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines are told apart by their place
        <CodeRow key={index}>
          {number !== undefined && (
            <span className="mr-4 inline-block min-w-8 select-none text-right text-ink-faint">
              {number}
            </span>
          )}
          <CodeTokens tokens={tokens} />
        </CodeRow>
      ))}
    </pre>
  );
}

function numberedLines(content: string, language: string | undefined, highlighter?: Highlighter) {
  const lines = content.split("\n").map((line) => {
    const prefix = /^\s*\d+[\t|]/.exec(line)?.[0] ?? "";
    return { number: prefix.trim() || undefined, code: line.slice(prefix.length) };
  });
  const highlighted = highlighter?.highlight(lines.map(({ code }) => code).join("\n"), language);
  return lines.map(({ number, code }, index) => ({
    number,
    tokens: highlighted?.[index] ?? [{ text: code }],
  }));
}
