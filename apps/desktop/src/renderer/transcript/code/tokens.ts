/** A piece of code in one colour. */
export interface CodeToken {
  readonly text: string;
  readonly tone?: CodeTone;
}
export type CodeLine = readonly CodeToken[];
export type CodeTone =
  "comment" | "keyword" | "string" | "value" | "name" | "type" | "removed" | "plain";

/** The tokens of a part of a line. */
export function sliceTokens(
  tokens: CodeLine,
  start: number,
  end = Number.POSITIVE_INFINITY,
): CodeLine {
  let position = 0;
  return tokens.flatMap((token) => {
    const from = position;
    position += token.text.length;
    const text = token.text.slice(Math.max(0, start - from), Math.max(0, end - from));
    return text ? [{ ...token, text }] : [];
  });
}
