import { type RefObject, useCallback, useLayoutEffect, useRef } from "react";
import { prefersReducedMotion } from "../lib/reduced-motion.ts";

/** A reader this close to the end wants to see what comes next. */
const NEAR_END_PX = 150;
/** The part of the way that is made with each frame. */
const PACE = 0.25;

interface FollowEnd {
  /** From now on the end is in sight, whatever is added there. */
  readonly follow: () => void;
  readonly stopFollowing: () => void;
}

/**
 * Keeps the end of a growing content in sight while the reader is there. It opens at the end. A
 * reader who scrolls up is left alone until the movement has ended.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
): FollowEnd {
  const isFollowing = useRef(true);
  const moveToEnd = useRef(() => {});

  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box || !content.current) return;
    let frame = 0;
    let lastTop = 0;
    let isReaderMoving = false;
    const pace = prefersReducedMotion() ? 1 : PACE;
    const distance = () => box.scrollHeight - box.clientHeight - box.scrollTop;

    const move = () => {
      frame = 0;
      const rest = distance();
      if (!isFollowing.current || isReaderMoving || rest < 1) return;
      box.scrollTop += Math.max(1, rest * pace);
      frame = requestAnimationFrame(move);
    };
    // Moving at once, while the page is being laid out, would have it laid out again.
    moveToEnd.current = () => {
      frame ||= requestAnimationFrame(move);
    };

    const onScroll = () => {
      if (box.scrollTop < lastTop && distance() >= 1) isReaderMoving = true;
      lastTop = box.scrollTop;
    };
    const onScrollEnd = () => {
      if (isReaderMoving || distance() < NEAR_END_PX)
        isFollowing.current = distance() < NEAR_END_PX;
      isReaderMoving = false;
      moveToEnd.current();
    };

    box.scrollTop = box.scrollHeight;
    const sizes = new ResizeObserver(moveToEnd.current);
    sizes.observe(box);
    sizes.observe(content.current);
    box.addEventListener("scroll", onScroll, { passive: true });
    box.addEventListener("scrollend", onScrollEnd, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      box.removeEventListener("scroll", onScroll);
      box.removeEventListener("scrollend", onScrollEnd);
    };
  }, [scroller, content]);

  return {
    follow: useCallback(() => {
      isFollowing.current = true;
      moveToEnd.current();
    }, []),
    stopFollowing: useCallback(() => {
      isFollowing.current = false;
    }, []),
  };
}
