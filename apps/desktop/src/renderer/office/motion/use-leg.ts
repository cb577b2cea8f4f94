import { type RefObject, useLayoutEffect } from "react";
import { isMoving, pointOnLeg, type WalkState } from "../room/walk.ts";

/**
 * Walks an element, whose style has it at the leg's end already, there in equal jumps. The whole leg
 * is handed to the browser at once, which plays it without the page's thread.
 */
export function useLeg(element: RefObject<HTMLElement | null>, walk: WalkState): void {
  useLayoutEffect(() => {
    if (!isMoving(walk)) return;
    const jumps = Array.from({ length: walk.steps + 1 }, (_, step) => {
      const { x, y } = pointOnLeg(walk, step / walk.steps);
      return {
        transform: `translate(${x - walk.pos.x}px, ${y - walk.pos.y}px)`,
        easing: "step-end",
      };
    });
    const animation = element.current?.animate(jumps, walk.moveMs);
    return () => animation?.cancel();
  }, [element, walk]);
}
