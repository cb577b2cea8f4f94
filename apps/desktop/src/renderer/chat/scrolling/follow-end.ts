import { prefersReducedMotion } from "../../lib/reduced-motion.ts";
import { createGlide } from "./glide.ts";
import { watchHold } from "./watch-hold.ts";

/** So long after it opens, a content may still get its older parts, which don't glide. */
const OPENING_MS = 1000;
/** So long it takes, also on a busy computer, until something new is laid out. */
const LAYOUT_MS = 500;
/** By so much the browser rounds what it answers. */
const ROUNDED_PX = 2;

export interface EndFollower {
  /** Goes to the end, wherever the reader is. */
  follow(): void;
  /** Until the reader scrolls. */
  stopFollowing(): void;
  /** Something was added to the content, and is laid out next. */
  noteNews(): void;
  stop(): void;
}

/**
 * Keeps the end of a content in sight, and lets what is added there glide in, until the reader moves
 * up, and again once the reader is back at the end. While text is held or selected it stands still, and
 * what comes meanwhile waits below.
 */
export function followEnd(box: HTMLElement, content: HTMLElement): EndFollower {
  const ending = new AbortController();
  const { signal } = ending;
  const glide = prefersReducedMotion() ? undefined : createGlide(content);
  const openUntil = performance.now() + OPENING_MS;
  let newsAt = 0;
  let before = sizesOf(box);
  /** From the content's beginning to the reader's first line. */
  let line = before.way + box.scrollTop;
  let isFollowing = isAtEnd(box);
  /** Where the end was when the reader set out for it: a growing text would run away from the hand. */
  let goal: number | undefined;

  const isHeld = watchHold(box, { onHold: settle, onLetGo: catchUp }, signal);

  /** Keeps what glides where it is seen now. */
  function settle(): void {
    const rest = Math.round(glide?.stop() ?? 0);
    if (rest === 0) return;
    box.scrollTop -= rest;
    line -= rest;
  }

  /** What has come since the reader saw the end glides in. */
  function catchUp(): void {
    if (!isFollowing || isHeld()) return;
    const { way, height } = sizesOf(box);
    const added = way - line;
    // Where it is there already, this would end the hand's next scroll before its first step.
    if (box.scrollTop !== 0) box.scrollTop = 0;
    line = way;
    if (added > 0) glide?.slide(added, height);
  }

  const sizes = new ResizeObserver(() => {
    const { width, height, way } = sizesOf(box);
    const growth = height - before.height;
    const now = performance.now();
    const isNews = now - newsAt < LAYOUT_MS && way > before.way;
    // While its content rests, the browser lets that line move with the area's lower edge.
    const isMoved = growth !== 0 && way === before.way - growth && !isAtEnd(box);
    // Near the beginning it loses that line to what turns out lower than it counted out of sight.
    const isThrownBack = way < before.way && way + box.scrollTop < 1 && line >= 1;
    // At the end the browser stays there: what comes in below would carry off the text that is held.
    const isCarriedOff = isNews && isHeld() && isAtEnd(box);
    if (isMoved || isThrownBack || isCarriedOff) box.scrollTop = line - way;
    if (isNews && width === before.width && now > openUntil) catchUp();
    line = way + box.scrollTop;
    before = { width, height, way };
  });
  sizes.observe(box);
  sizes.observe(content);

  const onScroll = () => {
    const { way } = sizesOf(box);
    const now = way + box.scrollTop;
    // What has come since the last layout counts as no way of the hand, neither above nor below.
    if (now < line - ROUNDED_PX) goal = undefined;
    else if (before.way + box.scrollTop > line) goal ??= before.way;
    if (isAtEnd(box) || (goal !== undefined && now >= goal)) isFollowing = true;
    else if (!isHeld() || now < line - ROUNDED_PX) isFollowing = false;
    line = now;
    // While the content moves, the browser doesn't keep the reader's line in its place.
    if (!isFollowing) settle();
  };
  const onScrollEnd = () => {
    goal = undefined;
    if (!isAtEnd(box)) catchUp();
  };
  /** At the very end, text that comes ends a key's scroll before its first step. */
  const onKeyDown = ({ key, target }: KeyboardEvent) => {
    const isUp = key === "ArrowUp" || key === "PageUp";
    if (isUp && target === box && isAtEnd(box)) box.scrollTop = -1;
  };
  /** What a click unfolds at the end opens downwards, and its button stays under the pointer. */
  const onClick = ({ target }: MouseEvent) => {
    const button = target instanceof Element && target.closest("[aria-expanded]");
    if (!button) return;
    const { top } = button.getBoundingClientRect();
    requestAnimationFrame(() => {
      if (button.isConnected) box.scrollTop += button.getBoundingClientRect().top - top;
      isFollowing &&= isAtEnd(box);
    });
  };
  box.addEventListener("scroll", onScroll, { passive: true, signal });
  box.addEventListener("scrollend", onScrollEnd, { signal });
  box.addEventListener("keydown", onKeyDown, { signal });
  box.addEventListener("click", onClick, { signal });

  return {
    follow() {
      isFollowing = true;
      catchUp();
    },
    stopFollowing() {
      isFollowing = false;
    },
    noteNews() {
      newsAt = performance.now();
    },
    stop() {
      sizes.disconnect();
      ending.abort();
    },
  };
}

/** Some zooms leave a part of a pixel. */
const isAtEnd = ({ scrollTop }: HTMLElement): boolean => scrollTop > -1;

const sizesOf = ({ clientWidth: width, clientHeight: height, scrollHeight }: HTMLElement) => ({
  width,
  height,
  /** From the content's beginning to its end. */
  way: scrollHeight - height,
});
