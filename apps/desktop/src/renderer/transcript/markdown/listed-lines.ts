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
        if (token.type === "softbreak" && isListed(children.slice(index + 1, index + 12)))
          token.type = "hardbreak";
      });
    }
  });
}

/** A name in bold has a colon at its end, or right behind it. Others are words of a sentence. */
function isListed(line: readonly Token[]): boolean {
  if (BULLET.test(line[0]?.content ?? "")) return true;
  // The parser leaves an empty text before what is bold.
  if (line[1]?.type !== "strong_open") return false;
  const end = line.findIndex(({ type }) => type === "strong_close");
  return line[end - 1]?.content.endsWith(":") || line[end + 1]?.content.startsWith(":") || false;
}
