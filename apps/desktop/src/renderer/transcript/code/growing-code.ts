import { reuse, reuseList } from "../../lib/reuse.ts";
import type { CodeLine, Highlight } from "./tokens.ts";

export interface WrittenCode {
  readonly code: string;
  readonly language: string | undefined;
  readonly isGrowing: boolean;
}

/** Code, in colour where its language is known, that may go on growing. */
export interface GrowingCode {
  readonly code: string;
  readonly language: string | undefined;
  /** A line that longer code leaves as it is stays the same object. */
  readonly lines: readonly CodeLine[];
  /** How many lines keep their colours, and where the code goes on after them. */
  readonly settled: number;
  readonly end: number;
}

const NOTHING: GrowingCode = { code: "", language: undefined, lines: [], settled: 0, end: 0 };
/** So many lines are coloured for each word before some of them are settled. */
const MAX_UNSETTLED = 8;
/** The finished lines that show whether the code below a cut can stand alone. */
const WITNESSES = 3;

/**
 * A long file that streams in isn't highlighted from its start for every word: lines are settled
 * once those below them come out the same without them, which they don't within a string or a
 * comment. Only the whole code tells every colour for sure, so finished code is coloured as a whole.
 */
export function highlightGrowing(
  highlight: Highlight | undefined,
  { code, language, isGrowing }: WrittenCode,
  before = NOTHING,
): GrowingCode {
  const colour = (code: string) => highlight?.(code, language) ?? plainLines(code);
  const isContinued = isGrowing && language === before.language && code.startsWith(before.code);
  const { settled, end } = isContinued ? before : NOTHING;
  const rest = code.slice(end);
  const open = reuseList(before.lines.slice(settled), colour(rest));
  const lines = [...before.lines.slice(0, settled), ...open];
  const grown = { code, language, lines, settled, end };
  const hasNewLine = lines.length > before.lines.length;
  if (!isGrowing || !hasNewLine || open.length <= MAX_UNSETTLED) return grown;

  const texts = rest.split("\n");
  const cut = bestCut(texts);
  const restBelow = texts.slice(cut).join("\n");
  const below = open.slice(cut);
  const standsAlone = reuse(below, colour(restBelow)) === below;
  return standsAlone
    ? { ...grown, settled: settled + cut, end: code.length - restBelow.length }
    : grown;
}

const plainLines = (code: string): CodeLine[] =>
  code.split("\n").map((text) => (text ? [{ text }] : []));

/** Of the lines that may begin the rest, the least indented: it is the least likely to be within something. */
function bestCut(texts: readonly string[]): number {
  const last = texts.length - 1 - WITNESSES;
  const indentOf = (line: number) => /^\s*(?=\S)/.exec(texts[line] ?? "")?.[0].length ?? Infinity;
  let best = last;
  for (let line = last - 1; line > last - MAX_UNSETTLED / 2; line -= 1) {
    if (indentOf(line) < indentOf(best)) best = line;
  }
  return best;
}
