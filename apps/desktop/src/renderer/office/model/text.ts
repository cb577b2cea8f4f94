import { truncateText } from "../../lib/truncate-text.ts";

export const MAX_LINE = 60;

const oneLine = (text: string): string => text.replace(/\s+/g, " ").trim();

/** The beginning of a text, cut at a word where it has one. */
export function truncateLine(text: string, max = MAX_LINE): string {
  const line = oneLine(text);
  if (line.length <= max) return line;
  const space = line.lastIndexOf(" ", max - 1);
  return `${truncateText(line, space > 0 ? space : max - 1)}…`;
}

/** What is being said just now: the last sentence, or the end of a long one. */
export function lastSentence(text: string): string {
  const sentence =
    oneLine(text)
      .split(/(?<=[.!?]) /)
      .at(-1) ?? "";
  if (sentence.length <= MAX_LINE) return sentence;
  const end = sentence.slice(1 - MAX_LINE);
  return `…${end.slice(end.indexOf(" ") + 1)}`;
}
