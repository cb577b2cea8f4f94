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
 * Brings the end of a content into sight whenever `news` changes while the reader is near it. It
 * opens at the end. What the reader does there, scrolling up or unfolding something, moves nothing.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  news: string,
): FollowEnd {
  const isNearEnd = useRef(true);
  const showNews = useRef(() => {});

  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box || !content.current) return;
    let frame = 0;
    let lastTop = 0;
    let isReaderMoving = false;
    /** From the last news until the reader does something: a picture may take its room late. */
    let keepsEnd = true;
    const pace = prefersReducedMotion() ? 1 : PACE;
    const distance = () => box.scrollHeight - box.clientHeight - box.scrollTop;

    const move = () => {
      frame = 0;
      const rest = distance();
      if (!keepsEnd || !isNearEnd.current || isReaderMoving || rest < 1) return;
      box.scrollTop += Math.max(1, rest * pace);
      frame = requestAnimationFrame(move);
    };
    // Moving at once, while the page is being laid out, would have it laid out again.
    const moveSoon = () => {
      frame ||= requestAnimationFrame(move);
    };
    showNews.current = () => {
      keepsEnd = true;
      moveSoon();
    };

    const onScroll = () => {
      if (box.scrollTop < lastTop && distance() >= 1) {
        isReaderMoving = true;
        keepsEnd = false;
      }
      lastTop = box.scrollTop;
    };
    const onScrollEnd = () => {
      const rest = distance();
      if (isReaderMoving || rest < NEAR_END_PX) isNearEnd.current = rest < NEAR_END_PX;
      if (rest < 1) keepsEnd = true;
      isReaderMoving = false;
      moveSoon();
    };
    /** What a click has unfolded by the next frame may leave the reader far from the end. */
    const onClick = () => {
      const heightBefore = box.scrollHeight;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        if (box.scrollHeight > heightBefore) {
          keepsEnd = false;
          isNearEnd.current &&= distance() < NEAR_END_PX;
        }
        move();
      });
    };

    box.scrollTop = box.scrollHeight;
    const sizes = new ResizeObserver(moveSoon);
    sizes.observe(box);
    sizes.observe(content.current);
    box.addEventListener("scroll", onScroll, { passive: true });
    box.addEventListener("scrollend", onScrollEnd, { passive: true });
    box.addEventListener("click", onClick);
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      box.removeEventListener("scroll", onScroll);
      box.removeEventListener("scrollend", onScrollEnd);
      box.removeEventListener("click", onClick);
    };
  }, [scroller, content]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: its change is the occasion
  useLayoutEffect(() => showNews.current(), [news]);

  return {
    follow: useCallback(() => {
      isNearEnd.current = true;
      showNews.current();
    }, []),
    stopFollowing: useCallback(() => {
      isNearEnd.current = false;
    }, []),
  };
}
