/** A part of a message. What a rule put in is closed, so that no later rule touches it. */
export interface Piece {
  readonly text: string;
  readonly isOpen: boolean;
}

export interface Span {
  readonly start: number;
  readonly end: number;
}

export interface Rule {
  /** A global pattern, or a scanner whose spans come in order and don't overlap. */
  readonly find: RegExp | ((text: string) => Iterable<Span>);
  /** Nothing leaves the match as it is, and open. */
  readonly replace: (match: string) => string | undefined;
}

export const applyRule = (pieces: readonly Piece[], rule: Rule): Piece[] =>
  pieces.flatMap((piece) => (piece.isOpen ? split(piece.text, rule) : [piece]));

function split(text: string, { find, replace }: Rule): Piece[] {
  const pieces: Piece[] = [];
  let done = 0;
  for (const { start, end } of find instanceof RegExp ? matches(text, find) : find(text)) {
    const replacement = replace(text.slice(start, end));
    if (replacement === undefined) continue;
    pieces.push({ text: text.slice(done, start), isOpen: true });
    pieces.push({ text: replacement, isOpen: false });
    done = end;
  }
  return [...pieces, { text: text.slice(done), isOpen: true }];
}

const matches = (text: string, pattern: RegExp): Span[] =>
  [...text.matchAll(pattern)].map(({ index, 0: match }) => ({
    start: index,
    end: index + match.length,
  }));
