import { truncateText } from "../../words/truncate-text.ts";

export const MAX_LINE = 60;

/** Where there is no space for so long, the language writes none between its words. */
const LONGEST_WORD = 20;

export const oneLine = (text: string): string => text.replace(/\s+/g, " ").trim();

/** The beginning of a text, cut at a word where it has one. */
export function truncateLine(text: string, max = MAX_LINE): string {
  const line = oneLine(text);
  if (line.length <= max) return line;
  const space = line.lastIndexOf(" ", max - 1);
  const isNear = space > Math.max(0, max - LONGEST_WORD);
  return `${truncateText(line, isNear ? space : max - 1)}…`;
}

/** What is being said just now: the last sentence, or the end of a long one. */
export function lastSentence(text: string): string {
  const sentence =
    oneLine(text)
      .split(/(?<=[.!?]) /)
      .at(-1) ?? "";
  if (sentence.length <= MAX_LINE) return sentence;
  const end = sentence.slice(1 - MAX_LINE);
  const space = end.indexOf(" ");
  // The cut may have gone through an emoji.
  return `…${end.slice(space < LONGEST_WORD ? space + 1 : 0).replace(/^[\uDC00-\uDFFF]/, "")}`;
}
