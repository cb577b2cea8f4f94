import type { MarkdownIt, StateBlock, Token } from "markdown-it";
import { FORMULA, textOfLine } from "./as-written.ts";
import { refineRule } from "./refine-rule.ts";

/** In place of a bar that parts no cells, and as long as one. */
const BAR = "\uE0F0";
const HELD_TOGETHER = new RegExp(
  `(?<!\`)(\`+)(?!\`).{0,999}?[^\`]\\1(?!\`)|${FORMULA.source}`,
  "g",
);

/**
 * The parser parts cells at every bar, and leaves out those that the table has no column for. A line
 * break in a cell can only be written as "<br>".
 */
export function tables({ block, core }: MarkdownIt): void {
  refineRule(block, "table", (table) => (state, startLine, endLine, silent) => {
    const { src, tokens, env } = state;
    const below = textOfLine(state, startLine + 1);
    if (startLine + 1 >= endLine || !/^[|:\s-]*-[|:\s-]*$/.test(below)) return false;

    const columns = below.match(/-+/g)?.length ?? 0;
    const lastLine = env.isOneRow ? endLine : startLine + 2;
    const pieces: string[] = [];
    let end = 0;
    for (let line = startLine; line < lastLine; line += 1) {
      const text = textOfLine(state, line);
      const lineEnd = state.eMarks[line] ?? 0;
      pieces.push(src.slice(end, lineEnd - text.length), withBarsHidden(text, columns));
      end = lineEnd;
    }
    state.src = pieces.join("") + src.slice(end);
    const first = tokens.length;
    const isTable = table(state, startLine, lastLine, silent);
    state.src = src;
    for (const token of tokens.slice(first)) token.content = token.content.replaceAll(BAR, "|");
    const opener = tokens[first];
    if (opener && !env.isOneRow) {
      opener.meta = { columns };
      addRows(state, opener, endLine);
    }
    return isTable;
  });

  core.ruler.push("cell_breaks", ({ Token, tokens }) => {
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

/** A row stays as it was written until it is drawn: to read thousands at once would hold the page up. */
function addRows(state: StateBlock, opener: Token, endLine: number): void {
  const { tokens } = state;
  const startLine = state.line;
  const head = textOfLine(state, startLine - 1);
  const isOver = state.md.block.ruler.getRules("blockquote");
  const end = tokens.pop();
  state.level += 1;
  state.push("tbody_open", "tbody", 1).map = [startLine, endLine];
  let line = startLine;
  for (; line < endLine && !state.isEmpty(line); line += 1) {
    const indent = (state.sCount[line] ?? 0) - state.blkIndent;
    if (indent < 0 || indent > 3 || isOver.some((rule) => rule(state, line, endLine, true))) break;
    const content = textOfLine(state, line);
    Object.assign(state.push("row", "tr", 0), { content, info: head, map: [line, line + 1] });
  }
  if (line === startLine) tokens.pop();
  else state.push("tbody_close", "tbody", -1);
  state.level = opener.level;
  if (end) tokens.push(end);
  opener.map = [opener.map?.[0] ?? startLine, line];
  state.line = line;
}

/** In a row of too many cells code and formulas are held together, and the last cell takes the rest. */
function withBarsHidden(row: string, columns: number): string {
  const hideFrom = (text: string) => {
    let bars = text.startsWith("|") ? columns : columns - 1;
    return text.replace(/(?<!\\)\|(?!\s*$)/g, (bar) => (bars-- > 0 ? bar : BAR));
  };
  return hideFrom(row) === row
    ? row
    : hideFrom(row.replace(HELD_TOGETHER, (span) => span.replace(/(?<!\\)\|/g, BAR)));
}
