import { useEffect, useEffectEvent, useState } from "react";
import { stepBack } from "../use-steps.ts";

/** A block of a text, or a part of a block. */
interface Piece {
  /** Where the text goes on after it. */
  readonly end: number;
}

/**
 * What is long is there from its end, where a chat opens, and grows upwards with each frame: drawn all
 * at once, it would hold the page up. Answers the first piece in place.
 */
export function useEndFirst(pieces: readonly Piece[], isEndFirst: boolean): number {
  const [start, setStart] = useState(() => (isEndFirst ? startOf(pieces, pieces.length) : 0));
  const addStep = useEffectEvent(() => setStart(startOf(pieces, start)));
  useEffect(() => {
    if (start === 0) return;
    const frame = requestAnimationFrame(addStep);
    return () => cancelAnimationFrame(frame);
  }, [start]);
  return start;
}

const startOf = (pieces: readonly Piece[], end: number): number =>
  stepBack(end, (place) => (pieces[place]?.end ?? 0) - (pieces[place - 1]?.end ?? 0));
