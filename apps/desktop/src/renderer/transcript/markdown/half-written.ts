import { cellsOf } from "./tables.ts";

/** A table's head stands above the line that makes a table of it, and below what it mustn't belong to. */
const LINES_THAT_MATTER = 3;

/**
 * The end of a text that is still being written, as it will read in a moment: a phrase doesn't show
 * its asterisks until the closing ones arrive, nor a table its bars.
 */
export function withLastLineClosed(text: string): string {
  let end = text.length;
  for (let line = 0; line < LINES_THAT_MATTER && end > 0; line += 1) {
    end = text.lastIndexOf("\n", end - 1);
  }
  return text.slice(0, end + 1) + withEndClosed(text.slice(end + 1));
}

function withEndClosed(text: string): string {
  const start = Math.max(text.lastIndexOf("\n"), text.lastIndexOf("\r")) + 1;
  const above = text.slice(0, start);
  const line = text.slice(start);
  // The first signs of a list's next item would make a heading of the line above it, or be its end.
  const isOnlyBegun =
    /^\s*(?:-{1,2} ?|`{1,2}|\| ?|[-*+] \[[ x]?\]? ?)$/.test(line) || /\S\n *\d+[.)]?$/.test(text);
  return withTableBegun(isOnlyBegun ? above : above + withMarksClosed(withoutOpenLink(line)));
}

/** Of a link that is still being written only its words are there yet. */
function withoutOpenLink(line: string): string {
  const words = line.replace(/(?<!\w)!?\[(?=(?:\p{L}[^[\]]*)?$)/u, "");
  if (words !== line) return words;
  const end = line.lastIndexOf("](");
  const start = line.lastIndexOf("[", end);
  const isOpen = start >= 0 && end > start && !/[)\s]/.test(line.slice(end + 2));
  if (!isOpen || line.slice(start, end).includes("]")) return line;
  return line.slice(0, start).replace(/!$/, "") + line.slice(start + 1, end);
}

function withMarksClosed(line: string): string {
  if (!openMarks(line)) return line;
  // These may be the first half of the closing ones.
  const words = line.replace(/[*~`]+$/, "");
  const marks = openMarks(words);
  return marks ? words.trimEnd() + marks : words;
}

/** No text has more phrases in one another. Where so many seem open, the signs mark none. */
const MOST_OPEN = 20;

/** What would close the phrases that a line leaves open. */
function openMarks(line: string): string {
  let open: string[] = [];
  for (const { 0: mark, index } of line.matchAll(/`[^`]*`?|\*+|~~/g)) {
    const [before = " ", after = ""] = [line[index - 1], line[index + mark.length]];
    if (mark.startsWith("`")) {
      if (!/^`.*`$/.test(mark)) open.push("`");
    } else if (open.includes(mark) && /\S/.test(before)) {
      open = open.slice(0, open.indexOf(mark));
    } else if (opensPhrase(mark, before, after)) {
      open.push(mark);
    }
  }
  return open.length > MOST_OPEN ? "" : open.reverse().join("");
}

/** Between spaces or within a word asterisks are a power, as in "2 ** 8", and "*.ts" is a pattern. */
const opensPhrase = (mark: string, before: string, after: string): boolean =>
  !/[\w)]/.test(before) && (mark === "*" ? /^[\p{L}\p{N}"“(]?$/u : /^\S?$/).test(after);

/** A line that no row of a table stands above, and what there is of the line below it. */
const TABLE_HEAD = /(?<![^\n])(?<!(?:^|\n) *\|[^\n]*\n)( *\| [^\n]+)(?:\n[|: -]*)?$/;

/** The parser takes a table's head for words until the line below it is there. */
function withTableBegun(text: string): string {
  const found = TABLE_HEAD.exec(text);
  if (!found) return text;
  const [, head = ""] = found;
  const columns = cellsOf(head.trim(), Number.POSITIVE_INFINITY).length;
  return `${text.slice(0, found.index)}${head}\n${"|-".repeat(columns)}|`;
}
