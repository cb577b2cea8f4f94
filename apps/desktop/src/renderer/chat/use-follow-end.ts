import { type RefObject, useCallback, useLayoutEffect, useRef } from "react";
import { prefersReducedMotion } from "../lib/reduced-motion.ts";
import { createGlide } from "./glide.ts";

/** A reader this close to the end wants to see what comes next. */
const NEAR_END_PX = 150;
/**
 * So long after it opens, a content may still get its older parts. It doesn't glide meanwhile: the
 * browser keeps the visible rows in their place only in a content that stands still.
 */
const OPENING_MS = 1000;

interface FollowEnd {
  /** From now on the end is in sight, whatever is added there. */
  readonly follow: () => void;
  readonly stopFollowing: () => void;
}

/**
 * Brings the end of a content into sight whenever `news` changes while the reader is near it. It
 * opens at the end. What the reader does there, scrolling up or unfolding something, moves nothing.
 * The content glides there, so it stands in a box that clips it.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  news: string,
): FollowEnd {
  const isNearEnd = useRef(true);
  const showNews = useRef((_isAway: boolean) => {});

  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box || !content.current) return;
    let frame = 0;
    let lastTop = 0;
    let isReaderMoving = false;
    /** From the last news until the reader does something: a picture may take its room late. */
    let keepsEnd = true;
    const glide = prefersReducedMotion() ? undefined : createGlide(content.current);
    const glidesFrom = performance.now() + OPENING_MS;
    const distance = () => box.scrollHeight - box.clientHeight - box.scrollTop;

    const move = () => {
      if (!keepsEnd || !isNearEnd.current || isReaderMoving) return;
      const rest = distance();
      if (rest < 1) return;
      box.scrollTop = box.scrollHeight;
      lastTop = box.scrollTop;
      if (performance.now() > glidesFrom) glide?.(rest, box.clientHeight);
    };
    const inNextFrame = (run: () => void) => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(run);
    };
    showNews.current = (isAway) => {
      // At the end, the content's growth is occasion enough.
      if (isAway || !keepsEnd) inNextFrame(move);
      keepsEnd = true;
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
      move();
    };
    /** What a click has unfolded by the next frame may leave the reader far from the end. */
    const onClick = () => {
      const { scrollHeight: heightBefore, clientWidth: widthBefore } = box;
      inNextFrame(() => {
        // A panel that opens beside the content makes it longer too, with nothing unfolded.
        if (box.scrollHeight > heightBefore && box.clientWidth === widthBefore) {
          keepsEnd = false;
          isNearEnd.current &&= distance() < NEAR_END_PX;
        }
        move();
      });
    };

    box.scrollTop = box.scrollHeight;
    const sizes = new ResizeObserver(move);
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
  useLayoutEffect(() => showNews.current(false), [news]);

  return {
    follow: useCallback(() => {
      isNearEnd.current = true;
      showNews.current(true);
    }, []),
    stopFollowing: useCallback(() => {
      isNearEnd.current = false;
    }, []),
  };
}
