import type { MarkdownIt, Token } from "markdown-it";

/** A table's cell stands in one line of the text: "<br>" is the only way to break it. */
export function cellBreaks(parser: MarkdownIt): void {
  parser.core.ruler.push("cell_breaks", ({ Token, tokens }) => {
    const withBreaks = (token: Token): Token[] =>
      token.type !== "text"
        ? [token]
        : token.content.split(/<br *\/?>/i).flatMap((content, index) => {
            const text = Object.assign(new Token("text", "", 0), { content });
            return index === 0 ? [text] : [new Token("hardbreak", "br", 0), text];
          });
    tokens.forEach((cell, index) => {
      const opener = tokens[index - 1]?.type;
      if (opener !== "td_open" && opener !== "th_open") return;
      cell.children = cell.children?.flatMap(withBreaks) ?? null;
    });
  });
}
