import { useEffect, useState } from "react";

/**
 * How much of something long is in place: a step more with every frame, since all of it at once would
 * hold the page up. It begins anew when what it is `for` changes.
 */
export function useSteps(length: number, step: number, isFor?: unknown): number {
  const [done, setDone] = useState({ end: step, isFor });
  const end = done.isFor === isFor ? done.end : step;
  useEffect(() => {
    if (end >= length) return;
    const frame = requestAnimationFrame(() => setDone({ end: end + step, isFor }));
    return () => cancelAnimationFrame(frame);
  }, [end, length, step, isFor]);
  return end;
}

/** In characters: one or two screens full. */
const STEP_LENGTH = 6000;

/** The way from the end: where the next step begins, which holds at least one piece, however long. */
export function stepBack(end: number, lengthAt: (place: number) => number): number {
  let start = end;
  for (let rest = STEP_LENGTH; start > 0 && rest > 0; start -= 1) rest -= lengthAt(start - 1);
  return start;
}
