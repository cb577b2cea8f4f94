import { reuse } from "../../lib/reuse.ts";
import { type CodeLine, highlight } from "./highlight.ts";

/** Code in colour that may go on growing. */
export interface GrowingCode {
  readonly code: string;
  readonly language: string | undefined;
  /** Null where the code stays plain. */
  readonly lines: readonly CodeLine[] | null;
  /** The lines that keep their colours, and where the code goes on after them. */
  readonly settled: readonly CodeLine[];
  readonly end: number;
}

const NOTHING: GrowingCode = { code: "", language: undefined, lines: null, settled: [], end: 0 };
const MAX_UNSETTLED = 2000;

/**
 * A long file that streams in isn't highlighted from its start for every word. What stands above an
 * unindented line after a blank one is taken as settled, unless a string or a comment goes on there.
 */
export function highlightGrowing(
  code: string,
  language: string | undefined,
  before = NOTHING,
): GrowingCode {
  const isContinued = language === before.language && code.startsWith(before.code);
  const { settled, end } = isContinued ? before : NOTHING;
  const rest = code.slice(end);
  const lines = highlight(rest, language);
  if (!lines) return { ...NOTHING, code, language };

  const known = { code, language, lines: [...settled, ...lines] };
  const cut = rest.length > MAX_UNSETTLED ? lastStart(rest) : 0;
  if (cut === 0) return { ...known, settled, end };
  const count = rest.slice(0, cut).split("\n").length - 1;
  const below = lines.slice(count);
  const standsAlone = reuse(below, highlight(rest.slice(cut), language)) === below;
  if (!standsAlone) return { ...known, settled, end };
  return { ...known, settled: [...settled, ...lines.slice(0, count)], end: end + cut };
}

function lastStart(code: string): number {
  const starts = [...code.matchAll(/\n\s*\n(?=\S)/g)];
  const last = starts.at(-1);
  return last ? last.index + last[0].length : 0;
}
