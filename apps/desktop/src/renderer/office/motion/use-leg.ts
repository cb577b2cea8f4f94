import { type RefObject, useLayoutEffect } from "react";
import { isMoving, pointOnLeg, type WalkState } from "../room/walk.ts";

/** An animation's end costs the page's thread two frames; so the next leg replaces this one first. */
const HOLD_MS = 1000;

/**
 * Walks an element, whose style has it at the leg's end already, there in equal jumps. The whole leg
 * is handed to the browser at once, which plays it without the page's thread.
 */
export function useLeg(element: RefObject<HTMLElement | null>, walk: WalkState): void {
  useLayoutEffect(() => {
    if (!isMoving(walk)) return;
    const duration = walk.moveMs + HOLD_MS;
    const jumpTo = (progress: number) => {
      const { x, y } = pointOnLeg(walk, progress);
      return {
        transform: `translate(${x - walk.pos.x}px, ${y - walk.pos.y}px)`,
        offset: (progress * walk.moveMs) / duration,
        easing: "step-end",
      };
    };
    const jumps = Array.from({ length: walk.steps + 1 }, (_, step) => jumpTo(step / walk.steps));
    const animation = element.current?.animate([...jumps, { ...jumpTo(1), offset: 1 }], duration);
    if (!animation) return;
    // Left to find its own start, it would wait for one more frame of the page's thread.
    animation.startTime = performance.now();
    return () => animation.cancel();
  }, [element, walk]);
}
