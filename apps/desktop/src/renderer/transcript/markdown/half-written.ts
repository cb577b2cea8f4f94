/**
 * The end of a text that is still being written, as it will read in a moment: a phrase doesn't show
 * its asterisks until the closing ones arrive.
 */
export function withLastLineClosed(text: string): string {
  const start = Math.max(text.lastIndexOf("\n"), text.lastIndexOf("\r")) + 1;
  const line = text.slice(start);
  // The first sign of a list's next item would make a heading of the line above it.
  if (/^\s*-{1,2}$/.test(line)) return text.slice(0, start);
  const withoutCode = line.replace(/`[^`]*`/g, "'");
  if (withoutCode.includes("`")) return closed(text, "`");
  if (endsInBold(withoutCode)) return closed(text, "**");
  return text.slice(0, start) + withoutOpenAddress(line);
}

/** Of a link whose address is still being written only its words are there yet. */
function withoutOpenAddress(line: string): string {
  const end = line.lastIndexOf("](");
  const start = line.lastIndexOf("[", end);
  const isOpen = start >= 0 && end > start && !/[)\s]/.test(line.slice(end + 2));
  if (!isOpen || line.slice(start, end).includes("]")) return line;
  return line.slice(0, start).replace(/!$/, "") + line.slice(start + 1, end);
}

/** Between spaces or within a word the asterisks are a power, as in "2 ** 8". */
function endsInBold(line: string): boolean {
  let isBold = false;
  for (const { index } of line.matchAll(/\*\*/g)) {
    const [before = " ", after = ""] = [line[index - 1], line[index + 2]];
    isBold = isBold ? /\s/.test(before) : !/[\w)]/.test(before) && !/\s/.test(after);
  }
  return isBold;
}

const closed = (text: string, mark: string): string =>
  text.endsWith(mark) ? text.slice(0, -mark.length) : text.trimEnd() + mark;
