import { useEffect, useEffectEvent, useState } from "react";
import type { MarkdownBlock } from "./blocks.ts";

/** In characters: one or two screens full. */
const STEP_LENGTH = 6000;

/**
 * A long text is there from its end, where a chat opens, and grows upwards with each frame: drawn all
 * at once, it would hold the page up. Answers the first block in place.
 */
export function useEndFirst(blocks: readonly MarkdownBlock[], isEndFirst: boolean): number {
  const [start, setStart] = useState(() => (isEndFirst ? stepBack(blocks, blocks.length) : 0));
  const addStep = useEffectEvent(() => setStart(stepBack(blocks, start)));
  useEffect(() => {
    if (start === 0) return;
    const frame = requestAnimationFrame(addStep);
    return () => cancelAnimationFrame(frame);
  }, [start]);
  return start;
}

function stepBack(blocks: readonly MarkdownBlock[], end: number): number {
  let start = end;
  for (let rest = STEP_LENGTH; start > 0 && rest > 0; start -= 1) {
    const block = blocks[start - 1];
    if (block) rest -= block.end - block.start;
  }
  return start;
}
