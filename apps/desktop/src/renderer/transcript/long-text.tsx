import { truncateText } from "../words/truncate-text.ts";
import { useSteps } from "./use-steps.ts";

/** In characters; a shorter text is drawn as it is. */
export const PIECE_LENGTH = 20_000;

/**
 * A text in one block, such as a whole program in one line, would be laid out anew from its start for
 * each step, and keep the page busy for minutes. So it stands in pieces, which are copied as one.
 */
export function LongText({ children: text }: { children: string }) {
  const shown = useSteps(text.length, PIECE_LENGTH);
  if (text.length <= PIECE_LENGTH) return text;
  return piecesOf(text.slice(0, shown)).map((piece, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: pieces have nothing but their place
    <span key={index} className={piece.endsWith("\n") ? "block" : "inline-block align-top"}>
      {piece}
    </span>
  ));
}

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
