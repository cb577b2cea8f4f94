import type { MarkdownIt } from "markdown-it";
import { refineRule, textOfLine } from "./block-rules.ts";
import { isBegun } from "./half-written.ts";

/** Signs that mark nothing where they stand so. */
const PLAIN_SIGNS = new RegExp(
  [
    /(?<=\d)\*+(?=\d)/, // 12*30
    /(?<=[\p{LC}\d])\*(?=[\p{LC}\d])(?<!(?<![\p{L}\d*])\*(?! )[^*\n]+\*)/u, // Kund*innen, but not *n*th or *API key*s
    /\b\*\b(?=(?:[^*`\n]|\b\*\b){0,999}[^\s*/]\*(?!\*|\S?[\p{L}\d]))/u, // *Kund*innen*
    /(?<=\/)\*+(?=\/)|(?<=\w\/)\*+(?=\.\w)/, // src/**/a and src/**.ts
    /(?<![\p{L}\p{N}])(?:\*\*(?=\/\*(?!\*))|\*(?=\.[\w*{]))|\*(?=\.[a-z])/u, // **/*.ts, *old*.log
    /(?<=\()\*(?=\))/, // count(*)
    /(?<=(?:^|[\s(])["'“]?)\*\*\/\*\*(?![^\s"'”).,;:])/, // **/**
    /__[a-z\d]+(?:_[a-z\d]+)*__/, // __init__
    /(?<=[\w)\]])\[(?=[^\]\n]{0,999}\]\((?![a-z]+:))/, // on[name](event)
    /(?<=(?:^|\n)[ \t]*)\[(?=[^\]\n]{1,999}\]:)/, // [1]: Smith and others
    // C:\_new and \\nas\_new, but neither 1\. May nor 5 \* 3, nor one right after a word that ends a line without a path
    /\\(?!(?<=\d\\)[.)]|(?<!(?:\b[a-zA-Z]:|\\)\\\S{0,200})(?:[*_`~[\]<>#|$+-]|\n(?<=\S\\\n)(?<!\\[\p{L}\d].*\\\n)))/u,
  ]
    .map(({ source }) => source)
    .join("|"),
  "yu",
);

/** Models mean fewer signs as marks than the grammar does. All others stay in the text. */
export function asWritten({ block, inline }: MarkdownIt): void {
  // Nobody would see what a definition says: it is read, and stays a line of its paragraph.
  refineRule(block, "reference", (define) => (state, startLine, endLine, silent) => {
    for (let line = startLine; !silent && define(state, line, endLine, false); line = state.line) {
      state.tokens.pop();
    }
    state.line = startLine;
    return false;
  });
  // A line below a whole paragraph parts it from the next one, and ">= 5" is no quote.
  refineRule(block, "lheading", (heading) => (state, line, endLine, silent) => {
    const isUnderlined = /^\s*(?:-+|=+)\s*$/.test(textOfLine(state, line + 1));
    return isUnderlined && !isBegun(state, line + 1) && heading(state, line, endLine, silent);
  });
  refineRule(block, "blockquote", (quote) => (state, line, endLine, silent) => {
    return /^>(?:\s|$)/.test(textOfLine(state, line)) && quote(state, line, endLine, silent);
  });
  // A document has code of its own, which the first bare fence ends.
  refineRule(block, "fence", (fence) => (state, startLine, endLine, silent) => {
    if (!fence(state, startLine, endLine, silent)) return false;
    const code = state.tokens.at(-1);
    if (silent || !code || !/^\s*(?:md|markdown)\b/i.test(code.info)) return true;
    const opening = new RegExp(`^\\s*${code.markup}\\s*\\w`, "m");
    const end = new RegExp(`^${code.markup}+\\s*$`);
    for (let part = code.content; opening.test(part); code.content += part) {
      const last = state.line - 1;
      if (!end.test(textOfLine(state, last)) || !fence(state, last, endLine, false)) break;
      const indent = state.sCount[startLine] ?? 0;
      part = state.getLines(last, last + 1, indent, true) + state.tokens.pop()?.content;
      code.map = [startLine, state.line];
    }
    return true;
  });

  inline.ruler.before("escape", "plain_signs", (state, silent) => {
    PLAIN_SIGNS.lastIndex = state.pos;
    const [signs] = PLAIN_SIGNS.exec(state.src) ?? [];
    if (!signs) return false;
    if (!silent) state.pending += signs;
    state.pos += signs.length;
    return true;
  });
}
