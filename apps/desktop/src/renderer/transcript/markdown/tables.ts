import type { MarkdownIt } from "markdown-it";
import { FORMULA, textOfLine } from "./as-written.ts";
import type { BlockRule } from "./refine-rule.ts";

const DELIMITERS = /^(?!-\s)\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/;
/** Signs in code and in formulas mark nothing. */
const SPAN = `(?<!\`)(\`+)(?!\`).{0,999}?[^\`]\\1(?!\`)|${FORMULA.source}`;
const SPANS = new RegExp(SPAN, "g");
const SPANS_AND_BREAKS = new RegExp(`${SPAN}|<br *\\/?>`, "gi");
/** Ten columns of one long row above a million short ones would fill the memory. */
const MOST_ADDED_CELLS = 60_000;

/**
 * Tables that show all that is written in them. The parser's own part cells at bars in code too, and
 * leave out those that the table has no column for.
 */
export function tables({ block }: MarkdownIt): void {
  const table: BlockRule = (state, startLine, endLine, silent) => {
    const isInReach = (line: number) => {
      const indent = (state.sCount[line] ?? 0) - state.blkIndent;
      return line < endLine && !state.isEmpty(line) && indent >= 0 && indent < 4;
    };
    const head = textOfLine(state, startLine);
    const delimiters = isInReach(startLine + 1) ? textOfLine(state, startLine + 1) : "";
    if (!head.includes("|") || !DELIMITERS.test(delimiters)) return false;
    const columns = delimiters.match(/:?-+:?/g) ?? [];
    const heads = cellsOf(head, columns.length);
    if (heads.length < columns.length) return false;
    if (silent) return true;

    const addRow = (cells: readonly string[], tag: "th" | "td", line: number) => {
      state.push("tr_open", "tr", 1).map = [line, line + 1];
      columns.forEach((delimiter, column) => {
        state.push(`${tag}_open`, tag, 1).info = delimiter;
        const content = cells[column] ?? "";
        Object.assign(state.push("inline", "", 0), { content, children: [] });
        state.push(`${tag}_close`, tag, -1);
      });
      state.push("tr_close", "tr", -1);
    };
    const opener = state.push("table_open", "table", 1);
    opener.meta = { columns: columns.length };
    state.push("thead_open", "thead", 1);
    addRow(heads, "th", startLine);
    state.push("thead_close", "thead", -1);
    state.push("tbody_open", "tbody", 1);
    const isOver = block.ruler.getRules("blockquote");
    let line = startLine + 2;
    for (let added = 0; isInReach(line) && added < MOST_ADDED_CELLS; line += 1) {
      if (isOver.some((rule) => rule(state, line, endLine, true))) break;
      const cells = cellsOf(textOfLine(state, line), columns.length);
      added += columns.length - cells.length;
      addRow(cells, "td", line);
    }
    state.push("tbody_close", "tbody", -1);
    state.push("table_close", "table", -1);
    opener.map = [startLine, line];
    state.line = line;
    return true;
  };
  block.ruler.at("table", table, { alt: ["paragraph", "reference"] });
}

/** In a row of too many cells code and formulas are held together, and the last cell takes the rest. */
function cellsOf(row: string, columns: number): string[] {
  const parted = (text: string) => text.replace(/^\||(?<!\\)\|\s*$/g, "").split(/(?<!\\)\|/);
  let cells = parted(row);
  if (cells.length > columns) {
    cells = parted(row.replace(SPANS, (span) => span.replace(/(?<!\\)\|/g, "\\|")));
    cells.push(cells.splice(columns - 1).join("|"));
  }
  return cells.map((cell) =>
    cell
      .replaceAll("\\|", "|")
      .trim()
      // A line break in a cell can't be written otherwise.
      .replace(SPANS_AND_BREAKS, (found) => (/^<br/i.test(found) ? "  \n" : found)),
  );
}
