import type { MarkdownIt } from "markdown-it";

const BULLET = /^(?:[•◦▪‣●○■]|\p{RGI_Emoji})(?:\s|$)/v;

/** Models also write lists with bullets of their own, which the parser takes for one paragraph. */
export function bulletLines(parser: MarkdownIt): void {
  parser.core.ruler.push("bullet_lines", ({ tokens }) => {
    for (const { children } of tokens) {
      children?.forEach((token, index) => {
        const isBefore = BULLET.test(children[index + 1]?.content ?? "");
        if (token.type === "softbreak" && isBefore) token.type = "hardbreak";
      });
    }
  });
}
