import type { MarkdownIt, StateBlock } from "markdown-it";
import { type BlockRule, textOfLine } from "./block-rules.ts";

/** The first signs of an item, code or a phrase. They would make a heading of the line above them, say. */
const BEGUN = /^(?:[-+]+ ?|\d+[.)]? ?|[-*+] \[[ x]?\]? ?|\| ?|`{1,2}|~{1,2}|\*[* ]*|!?\[)$/;

/** An asterisk there marks nothing, unless the word began with one: "Kund*innen", but not "*n*th". */
const WITHIN_WORD = /(?<=[\p{LC}\d])\*(?=[\p{LC}\d])(?<!(?<![\p{L}\d*])\*[\p{L}\d]+\*)/gu;

/**
 * The end of a text that is still being written reads as it will in a moment: a phrase doesn't show its
 * asterisks until the closing ones arrive.
 */
export function halfWritten({ block, core }: MarkdownIt): void {
  const begun: BlockRule = (state, line, _, silent) => {
    if (!isBegun(state, line)) return false;
    if (!silent) state.line = line + 1;
    return true;
  };
  const alt = ["paragraph", "reference", "blockquote", "list"];
  block.ruler.before("table", "begun", begun, { alt });
  core.ruler.after("block", "half_written", ({ src, env, inlineMode, tokens }) => {
    if (!env.isGrowing || inlineMode || src.endsWith("\n")) return;
    const last = tokens.findLast(({ nesting }) => nesting >= 0);
    if (!last || last.tag === "code") return;
    const start = last.content.lastIndexOf("\n") + 1;
    const line = last.content.slice(start);
    const closed = withMarksClosed(withoutOpenLink(line));
    last.content = (last.content.slice(0, start) + closed).trimEnd();
  });
}

/** Of the last line nobody knows yet how it goes on. */
export const isUnfinished = ({ env, src, eMarks }: StateBlock, line: number): boolean =>
  env.isGrowing === true && eMarks[line] === src.length;

export const isBegun = (state: StateBlock, line: number): boolean =>
  isUnfinished(state, line) && BEGUN.test(textOfLine(state, line));

/** Of a link that is still being written only its words are there yet. */
function withoutOpenLink(line: string): string {
  const words = line.replace(/(?<!\w)!?\[(?=(?:[\p{L}`#*][^[\]]*)?$)/u, "");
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
  const words = line.replace(/[*_~`]+$/, "");
  const marks = openMarks(words);
  return marks ? words.trimEnd() + marks : words;
}

/** No text has more phrases in one another. Where so many seem open, the signs mark none. */
const MOST_OPEN = 20;

/** What would close the phrases that a line leaves open. */
function openMarks(text: string): string {
  const line = text.replace(WITHIN_WORD, "");
  let open: string[] = [];
  for (const { 0: mark, index } of line.matchAll(/`[^`]*`?|\*+|_+|~~/g)) {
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

/** Between spaces or within a word asterisks are a power, as in "2 ** 8"; "*.ts" is a pattern, "/_a" a path. */
const opensPhrase = (mark: string, before: string, after: string): boolean =>
  !/^(?:[\w)\\]|\/(?:_|\*+["'”’/.,;:!?)\]]))/.test(before + mark + after) &&
  (/^[*_]$/.test(mark) ? /^[\p{L}\p{N}"“(]?$/u : /^\S?$/).test(after);
