import type { MarkdownIt, Token } from "markdown-it";

const BULLET = /^(?:[•◦▪‣●○■]|\p{RGI_Emoji})(?:\s|$)/v;

/**
 * Models also write lists without the signs of one: each line begins with a bullet of its own or a name
 * in bold, and the parser would run them together.
 */
export function listedLines(parser: MarkdownIt): void {
  parser.core.ruler.push("listed_lines", ({ tokens }) => {
    for (const { children } of tokens) {
      children?.forEach((token, index) => {
        if (token.type === "softbreak" && isListed(children.slice(index + 1, index + 3)))
          token.type = "hardbreak";
      });
    }
  });
}

/** The parser may leave an empty text before what is bold. */
const isListed = ([first, second]: readonly Token[]): boolean =>
  BULLET.test(first?.content ?? "") ||
  first?.type === "strong_open" ||
  (first?.content === "" && second?.type === "strong_open");
