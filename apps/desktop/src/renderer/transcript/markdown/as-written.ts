import type { MarkdownIt } from "markdown-it";

/** In place of a bar that stands in a table's code, so that it parts no cells. As long as a bar. */
const BAR = "\uE0F0";
const CODE = /(`+)(?!`).*?[^`]\1(?!`)/g;
const FORMULA = /\$\$[^$]+\$\$|\\\(.+?\\\)|\\\[.+?\\\]|\$(?![\s$])(?:[^$\n]*[^\s$])?\$(?!\d)/sy;
/** What has a look of its own with these signs, and may be meant without it. */
const MARKS = /[*_`~[\]<>#|$+\-\n]/;

/** What an agent wrote stays in its text: models mean fewer signs as marks than the grammar does. */
export function asWritten({ core, inline }: MarkdownIt): void {
  core.ruler.after("normalize", "hide_bars", (state) => {
    state.src = state.src.replace(/^.*\|.*$/gm, (line) =>
      line.replace(CODE, (code) => code.replace(/(?<!\\)\|/g, BAR)),
    );
  });
  core.ruler.push("show_bars", ({ tokens }) => {
    for (const token of tokens.flatMap((token) => [token, ...(token.children ?? [])])) {
      token.content = token.content.replaceAll(BAR, "|");
    }
  });
  // Sources stand in definitions, and words could be hidden there: they are read by nobody else.
  core.ruler.after("block", "show_definitions", (state) => {
    const lines = state.src.split("\n");
    const { Token } = state;
    state.tokens = state.tokens.flatMap((token) => {
      const { type, map, level } = token;
      if (type !== "reference_definition" || !map) return [token];
      const content = lines
        .slice(...map)
        .join("\n")
        .trim();
      const words = Object.assign(new Token("inline", "", 0), { content, map, children: [] });
      const open = Object.assign(new Token("paragraph_open", "p", 1), { map, level, block: true });
      return [open, words, new Token("paragraph_close", "p", -1)];
    });
  });
  inline.ruler.before("escape", "formulas", (state, silent) => {
    FORMULA.lastIndex = state.pos;
    const [formula] = FORMULA.exec(state.src) ?? [];
    if (!formula) return false;
    if (!silent) state.push("code_inline", "code", 0).content = formula;
    state.pos += formula.length;
    return true;
  });
  inline.ruler.before("escape", "backslashes", (state, silent) => {
    const { src, pos } = state;
    const next = src[pos + 1] ?? "";
    const isMark = MARKS.test(next) || (/[.)]/.test(next) && /\d/.test(src[pos - 1] ?? ""));
    if (src[pos] !== "\\" || isMark) return false;
    if (!silent) state.pending += "\\";
    state.pos += 1;
    return true;
  });
}
