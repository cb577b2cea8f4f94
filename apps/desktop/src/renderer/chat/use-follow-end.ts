import { type RefObject, useCallback, useLayoutEffect, useRef } from "react";
import { prefersReducedMotion } from "../lib/reduced-motion.ts";
import { createGlide } from "./glide.ts";

/**
 * Makes an area scroll, and count its places from the end of its one child. So the browser keeps the
 * end in sight for whoever is there, and the same rows for everybody else, whatever grows or shrinks.
 */
export const FROM_END_CLASS =
  "flex flex-col-reverse overflow-y-auto *:min-h-full *:shrink-0 will-change-scroll";

/** A reader this close to the end wants to see what comes next. */
const NEAR_END_PX = 150;
/** A scroll that makes no step for so long has come to rest. */
const REST_MS = 150;
/** So long after it opens, a content may still get its older parts, which don't glide. */
const OPENING_MS = 1000;
/** So long it takes, also on a busy computer, until something new is laid out. */
const LAYOUT_MS = 500;

interface FollowEnd {
  /** Goes to the end, wherever the reader is. */
  readonly follow: () => void;
  /** Until the reader scrolls. */
  readonly stopFollowing: () => void;
}

/**
 * Brings the end of a content into sight whenever `news` changes while the reader rests near it, and
 * lets what is added there glide in. What grows while `source` stays the same, as a card does that is
 * read late, may stand anywhere: a glide would take along the rows below it. The scroller has
 * `FROM_END_CLASS`, and its child clips the content.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  news: string,
  source: unknown,
): FollowEnd {
  /** From this moment on the end is followed. */
  const followsFrom = useRef(0);
  /** Known from the last scroll: to ask the browser would make it lay out the page at once. */
  const isAtEnd = useRef(false);
  const glide = useRef<ReturnType<typeof createGlide>>(undefined);
  const changedAt = useRef(0);

  const goToEnd = useCallback(() => {
    const box = scroller.current;
    if (!box || box.scrollTop === 0) return;
    const way = -box.scrollTop;
    box.scrollTop = 0;
    glide.current?.slide(way, box.clientHeight);
  }, [scroller]);

  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box || !content.current) return;
    followsFrom.current = performance.now() + OPENING_MS;
    isAtEnd.current = box.scrollTop === 0;
    glide.current = prefersReducedMotion() ? undefined : createGlide(content.current);

    let before = sizesOf(box);
    /** From the content's beginning to the reader's first line. */
    let line = before.way + box.scrollTop;
    const sizes = new ResizeObserver(() => {
      const { width, height, way } = sizesOf(box);
      const growth = height - before.height;
      // While its content rests, the browser lets that line move with the area's lower edge.
      const isMoved = growth !== 0 && way === before.way - growth && box.scrollTop < 0;
      // Near the beginning it loses that line to what turns out lower than it counted out of sight.
      const isThrownBack = way < before.way && way + box.scrollTop < 1 && line >= 1;
      if (isMoved || isThrownBack) {
        box.scrollTop = line - way;
      }
      line = way + box.scrollTop;
      const now = performance.now();
      const isAdded = now - changedAt.current < LAYOUT_MS;
      const isFollowed = isAdded && box.scrollTop === 0 && now > followsFrom.current;
      if (isFollowed && width === before.width && way > before.way) {
        glide.current?.slide(way - before.way, height);
      }
      before = { width, height, way };
    });
    sizes.observe(box);
    sizes.observe(content.current);

    const onScroll = () => {
      line = sizesOf(box).way + box.scrollTop;
      isAtEnd.current = box.scrollTop === 0;
      followsFrom.current = box.scrollTop < 0 ? performance.now() + REST_MS : 0;
      // While the content moves, the browser doesn't keep the reader's line in its place.
      if (box.scrollTop < 0) glide.current?.stop();
    };
    /** What a click unfolds at the end opens downwards, and its button stays under the pointer. */
    const onClick = ({ target }: MouseEvent) => {
      const button = target instanceof Element && target.closest("[aria-expanded]");
      if (!button) return;
      const { top } = button.getBoundingClientRect();
      requestAnimationFrame(() => {
        if (button.isConnected) box.scrollTop += button.getBoundingClientRect().top - top;
      });
    };
    box.addEventListener("scroll", onScroll, { passive: true });
    box.addEventListener("click", onClick);
    return () => {
      sizes.disconnect();
      box.removeEventListener("scroll", onScroll);
      box.removeEventListener("click", onClick);
    };
  }, [scroller, content]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: its change is the occasion
  useLayoutEffect(() => {
    changedAt.current = performance.now();
  }, [source]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: its change is the occasion
  useLayoutEffect(() => {
    if (isAtEnd.current) return;
    const top = scroller.current?.scrollTop ?? 0;
    if (-top < NEAR_END_PX && performance.now() > followsFrom.current) goToEnd();
  }, [news]);

  return {
    follow: goToEnd,
    stopFollowing: useCallback(() => {
      followsFrom.current = Number.POSITIVE_INFINITY;
    }, []),
  };
}

const sizesOf = ({ clientWidth: width, clientHeight: height, scrollHeight }: HTMLElement) => ({
  width,
  height,
  /** From the content's beginning to its end. */
  way: scrollHeight - height,
});
