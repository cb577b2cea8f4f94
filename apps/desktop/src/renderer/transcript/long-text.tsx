import { memo, useEffect, useMemo, useState } from "react";
import { truncateText } from "../words/truncate-text.ts";

/** In characters; a shorter text is drawn as it is. */
export const PIECE_LENGTH = 20_000;

/**
 * A text in one block, such as a whole program in one line, would keep the page busy for minutes. So it
 * stands in pieces, which are copied as one. Whole lines are there at once, the others come frame by frame.
 */
export function LongText({ children: text }: { children: string }) {
  const pieces = useMemo(() => piecesOf(text), [text]);
  const inLine = pieces.findIndex((piece) => !piece.endsWith("\n"));
  const [shown, setShown] = useState(inLine < 0 ? pieces.length : inLine + 1);
  useEffect(() => {
    if (shown >= pieces.length) return;
    const frame = requestAnimationFrame(() => setShown(shown + 1));
    return () => cancelAnimationFrame(frame);
  }, [shown, pieces.length]);
  if (pieces.length === 1) return text;
  // biome-ignore lint/suspicious/noArrayIndexKey: pieces have nothing but their place
  return pieces.slice(0, shown).map((piece, index) => <Piece key={index}>{piece}</Piece>);
}

/** Whole lines are laid out only where they are in sight. */
const Piece = memo(function Piece({ children: piece }: { children: string }) {
  if (!piece.endsWith("\n")) return <span className="inline-block align-top">{piece}</span>;
  const height = `auto ${piece.split("\n").length - 1}lh`;
  return (
    <span className="block [content-visibility:auto]" style={{ containIntrinsicHeight: height }}>
      {piece}
    </span>
  );
});

/** Cut where a line or a word ends, if any does. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > PIECE_LENGTH) {
    const piece = truncateText(rest, PIECE_LENGTH);
    const end = piece.lastIndexOf("\n") + 1 || piece.lastIndexOf(" ") + 1 || piece.length;
    pieces.push(piece.slice(0, end));
    rest = rest.slice(end);
  }
  return [...pieces, rest];
}
