import type { MarkdownIt, StateBlock } from "markdown-it";
import { type BlockRule, textOfLine } from "./block-rules.ts";
import { FORMULA } from "./formulas.ts";
import { isBegun, isUnfinished } from "./half-written.ts";

/** A bare "---" is none, also below "Phone: 1 | Mail: 2". */
const DELIMITERS = /^(?!-\s|-+\s*$)\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/;
/** Signs in code and in formulas mark nothing. */
const SPAN = `(?<!\`)(\`+)(?!\`).{0,999}?[^\`]\\1(?!\`)|${FORMULA.source}`;
const SPANS = new RegExp(SPAN, "g");
/** "$5 | US$" is no formula. */
const PRICES = /^\$.* \| /;
const SPANS_AND_BREAKS = new RegExp(`${SPAN}|<br *\\/?>`, "gi");
/** Ten columns of one long row above a million short ones would fill the memory. */
const MOST_ADDED_CELLS = 60_000;

/**
 * Tables that show all that is written in them. The parser's own part cells at bars in code too, and
 * leave out those that the table has no column for. A row stays as it was written until it is drawn:
 * thousands at once would hold the page up.
 */
export function tables({ block }: MarkdownIt): void {
  const table: BlockRule = (state, startLine, endLine, silent) => {
    const isInReach = (line: number) => {
      if (line >= endLine || state.isEmpty(line) || isBegun(state, line)) return false;
      const indent = (state.sCount[line] ?? 0) - state.blkIndent;
      // Silent, it stands right below a list's item, and ends the list.
      return (indent >= 0 || silent) && indent < 4;
    };
    const head = textOfLine(state, startLine);
    const below = isInReach(startLine + 1) ? textOfLine(state, startLine + 1) : "";
    const delimiters = isHeadBegun(state, startLine) ? delimitersFor(head) : below;
    if (!head.includes("|") || !DELIMITERS.test(delimiters)) return false;
    const columns = columnsOf(delimiters).length;
    if (cellsOf(head, columns).length < columns) return false;
    if (silent) return true;

    const isOver = block.ruler.getRules("blockquote");
    const rows = [head];
    let line = Math.min(startLine + 2, endLine);
    for (let added = 0; isInReach(line) && added < MOST_ADDED_CELLS; line += 1) {
      if (isOver.some((rule) => rule(state, line, endLine, true))) break;
      const row = textOfLine(state, line);
      // Such as its source.
      if (columns > 1 && !row.includes("|")) break;
      added += Math.max(0, columns - row.split("|").length);
      rows.push(row);
    }
    const written = { info: delimiters, content: rows.join("\n"), map: [startLine, line] };
    Object.assign(state.push("table", "table", 0), written);
    state.line = line;
    return true;
  };
  block.ruler.at("table", table, { alt: ["paragraph", "reference"] });
}

/** A table's head shows no bars either while the line is missing that makes a table of it. */
const isHeadBegun = (state: StateBlock, line: number): boolean =>
  isUnfinished(state, line + 1) &&
  textOfLine(state, line).startsWith("| ") &&
  !textOfLine(state, line - 1).startsWith("|") &&
  /^[|: -]*$/.test(textOfLine(state, line + 1));

const delimitersFor = (head: string): string =>
  "|-".repeat(cellsOf(head, Number.POSITIVE_INFINITY).length);

export const columnsOf = (delimiters: string): string[] => delimiters.match(/:?-+:?/g) ?? [];

/** Code and formulas are held together, and in a row of too many cells the last one takes the rest. */
export function cellsOf(row: string, columns: number): string[] {
  const cells = row
    .replace(SPANS, (span) => (PRICES.test(span) ? span : span.replace(/(?<!\\)\|/g, "\\|")))
    .replace(/^\||(?<!\\)\|\s*$/g, "")
    .split(/(?<!\\)\|/);
  if (cells.length > columns) cells.push(cells.splice(columns - 1).join("|"));
  return cells.map((cell) =>
    cell
      .replaceAll("\\|", "|")
      .trim()
      // A line break in a cell can't be written otherwise.
      .replace(SPANS_AND_BREAKS, (found) => (/^<br/i.test(found) ? "  \n" : found)),
  );
}

/** In rem, by the longest cell of these rows. */
export function widthsOf(rows: readonly string[], columns: number): number[] {
  const cells = rows.map((row) => cellsOf(row, columns));
  return Array.from({ length: columns }, (_, column) =>
    Math.max(4, ...cells.map((row) => Math.ceil((row[column]?.length ?? 0) / 2) + 3)),
  );
}
