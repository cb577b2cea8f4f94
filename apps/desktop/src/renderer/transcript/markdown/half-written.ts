/**
 * The end of a text that is still being written, as it will read in a moment: a phrase doesn't show
 * its asterisks until the closing ones arrive.
 */
export function withLastLineClosed(text: string): string {
  const start = text.lastIndexOf("\n") + 1;
  const line = text.slice(start);
  // The first sign of a list's next item would make a heading of the line above it.
  if (/^\s*-{1,2}$/.test(line)) return text.slice(0, start);
  const withoutCode = line.replace(/`[^`]*`/g, "");
  if (withoutCode.includes("`")) return closed(text, "`");
  if (withoutCode.split("**").length % 2 === 0) return closed(text, "**");
  // Of a link only its words are there yet.
  return text.replace(/!?\[([^\]\n]*)\]\([^)\s]*$/, "$1");
}

const closed = (text: string, mark: string): string =>
  text.endsWith(mark) ? text.slice(0, -mark.length) : text.trimEnd() + mark;
