import type { MarkdownIt } from "markdown-it";
import { type BlockRule, textOfLine } from "./block-rules.ts";
import { isUnfinished } from "./half-written.ts";

/** Neither "$5 (HK$ 39)", "$$–$$$" nor "\[Name\]" is one. */
export const FORMULA =
  /(?<!\$)\$\$(?![),;*])[^$]+\$\$(?!\$)|\\\(.{1,2000}?\\\)|\\\[(?!(?:[^\s\\^_=+<>|{}][^\\^_=+<>|{}]*| )\\\]).{1,2000}?\\\]|(?<![\w$])\$(?![\s$)]|\d[^$\n]*\b(?:AU|CA|HK|NT|NZ|SG|US)\$)(?:[^$\n]*[^\s$\\])?\$(?![\w$])/s;
const FORMULA_HERE = new RegExp(FORMULA, "sy");

/** Formulas stand there like code: no sign in them marks anything. */
export function formulas({ block, inline }: MarkdownIt): void {
  // Its lines may begin with signs that would make lists of them.
  const formulaLines: BlockRule = (state, startLine, endLine, silent) => {
    const opening = textOfLine(state, startLine);
    if (!/^(?:\$\$|\\\[)/.test(opening)) return false;
    const start = (state.bMarks[startLine] ?? 0) + (state.tShift[startLine] ?? 0);
    const formula = formulaAt(state.src, start);
    // Of a half-written one only the end is missing.
    const isOpen = !formula && opening.trim().length === 2 && isUnfinished(state, endLine);
    const end = isOpen ? endLine : startLine + (formula ?? "").split("\n").length;
    if (end < startLine + 2 || end > endLine) return false;
    for (let line = startLine; line < end; line += 1) if (state.isEmpty(line)) return false;
    if (silent) return true;
    state.line = end;
    state.push("paragraph_open", "p", 1).map = [startLine, end];
    const lines = state.getLines(startLine, end, state.blkIndent, false);
    const content = isOpen ? withFormulaClosed(lines) : lines;
    Object.assign(state.push("inline", "", 0), { content, children: [] });
    state.push("paragraph_close", "p", -1);
    return true;
  };
  block.ruler.before("table", "formula_lines", formulaLines, { alt: ["paragraph", "list"] });

  inline.ruler.before("escape", "formulas", (state, silent) => {
    const formula = formulaAt(state.src, state.pos);
    if (!formula) return false;
    if (!silent) state.push("code_inline", "code", 0).content = formula;
    state.pos += formula.length;
    return true;
  });
}

const withFormulaClosed = (text: string): string =>
  `${text.replace(/\n[$\\]?$/, "")}\n${text.startsWith("$$") ? "$$" : "\\]"}`;

function formulaAt(text: string, position: number): string | undefined {
  FORMULA_HERE.lastIndex = position;
  return FORMULA_HERE.exec(text)?.[0];
}
