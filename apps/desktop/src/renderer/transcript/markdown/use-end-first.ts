import { useEffect, useEffectEvent, useState } from "react";
import { stepBack } from "../use-steps.ts";
import type { MarkdownBlock } from "./blocks.ts";

/**
 * A long text is there from its end, where a chat opens, and grows upwards with each frame: drawn all
 * at once, it would hold the page up. Answers the first block in place.
 */
export function useEndFirst(blocks: readonly MarkdownBlock[], isEndFirst: boolean): number {
  const [start, setStart] = useState(() => (isEndFirst ? startOf(blocks, blocks.length) : 0));
  const addStep = useEffectEvent(() => setStart(startOf(blocks, start)));
  useEffect(() => {
    if (start === 0) return;
    const frame = requestAnimationFrame(addStep);
    return () => cancelAnimationFrame(frame);
  }, [start]);
  return start;
}

const startOf = (blocks: readonly MarkdownBlock[], end: number): number =>
  stepBack(end, (place) => {
    const { start = 0, end = 0 } = blocks[place] ?? {};
    return end - start;
  });
